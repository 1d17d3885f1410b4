const PROGRAM = "Plenara";

let screen = "";
let call = "";

/** Names the window after its screen. On the first screen, `name` is null, and only the program's name shows. */
export function nameWindow(name: string | null): void {
  screen = name ?? "";
  show();
}

/** Shows a text before the window's name, to call a user who is looking elsewhere. Null removes it. */
export function callFromTitle(text: string | null): void {
  call = text ?? "";
  show();
}

function show(): void {
  const name = [screen, PROGRAM].filter(Boolean).join(" – ");
  document.title = [call, name].filter(Boolean).join(" · ");
}
