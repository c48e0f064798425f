const box = await window.trevik.getMessage();
document.title = box.title ?? document.title;
document.querySelector('main').dataset.type = box.type;
document.querySelector('#message').textContent = box.message;
document.querySelector('#detail').textContent = box.detail ?? '';
box.buttons.forEach((label, index) => {
  const button = document.createElement('button');
  button.textContent = label;
  button.addEventListener('click', () => window.trevik.answer(index));
  document.querySelector('#buttons').append(button);
  if (index === box.defaultId) button.focus();
});
addEventListener('keydown', ({ key }) => {
  if (key === 'Escape') window.close();
});
// The height depends on the typeface.
await Promise.all(['400', '600'].map((weight) => document.fonts.load(`${weight} 14px Inter`)));
window.trevik.setHeight(Math.ceil(document.querySelector('main').getBoundingClientRect().height));
