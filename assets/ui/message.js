/**
 * Shows one message box: it fills the page from a single request, answers with the index of the
 * clicked button, and reports its height whenever the layout changes.
 */
const box = await window.trevik.getMessage();
document.title = box.title ?? document.title;
const main = document.querySelector('main');
main.dataset.type = box.type;
document.querySelector('#message').textContent = box.message;
document.querySelector('#detail').textContent = box.detail ?? '';
box.buttons.forEach((label, index) => {
  const button = document.createElement('button');
  button.textContent = label;
  button.addEventListener('click', () => window.trevik.answer(index));
  document.querySelector('#buttons').append(button);
  // Focus works only on a button that is in the document, so this follows the append.
  if (index === box.defaultId) button.focus();
});
addEventListener('keydown', ({ key }) => {
  if (key === 'Escape') window.close();
});
// The height changes when the window gets its width and the typeface is there.
const tellHeight = () => window.trevik.setHeight(Math.ceil(main.getBoundingClientRect().height));
new ResizeObserver(tellHeight).observe(main);
