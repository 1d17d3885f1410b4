const PROGRAM = "Plenara";

let screen = "";
let call = "";

/** The window is named after its screen. The first one has the program's name alone. */
export function nameWindow(name: string | null): void {
  screen = name ?? "";
  show();
}

/** Stands before the name, to call a user who looks elsewhere. Null takes it away. */
export function callFromTitle(text: string | null): void {
  call = text ?? "";
  show();
}

function show(): void {
  const name = [screen, PROGRAM].filter(Boolean).join(" – ");
  document.title = [call, name].filter(Boolean).join(" · ");
}
