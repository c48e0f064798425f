/** Asks for the port of direct access. */
const port = document.getElementById('port');
const error = document.getElementById('error');

document.getElementById('cancel').addEventListener('click', () => window.close());
document.querySelector('form').addEventListener('submit', async (event) => {
  event.preventDefault();
  const reply = await window.trevik.setDirectPort(Number(port.value)).catch(() => null);
  if (reply?.ok) {
    window.close();
    return;
  }
  error.textContent = reply?.error ?? 'That port cannot be used.';
  error.hidden = false;
  port.select();
});
const current = String(await window.trevik.getDirectPort());
// On a busy computer the user may already have typed another port.
if (port.value === '') {
  port.value = current;
  port.select();
}
