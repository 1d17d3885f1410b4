/** Creates a button for a widget inside an editor. A click leaves the focus in the editor. */
export function widgetButton(
  label: string,
  title: string,
  onClick: () => void,
  isDanger = false,
): HTMLButtonElement {
  const button = document.createElement("button");
  button.type = "button";
  button.textContent = label;
  button.title = title;
  if (isDanger) button.dataset.danger = "true";
  button.addEventListener("mousedown", (event) => event.preventDefault());
  button.addEventListener("click", (event) => {
    event.preventDefault();
    onClick();
  });
  return button;
}
