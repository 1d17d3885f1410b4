import type { Terminal } from "@xterm/xterm";

/**
 * Lets the graphics card draw, where there is one; without it the emulator's own way of drawing stays. Gives the
 * function that ends it, to be called before the terminal is disposed: browsers grant a page only a few contexts,
 * and take their time to notice that one is no longer used.
 *
 * Its cells are whole pixels wide and the emulator's own are not, so each change of the way calls back: as many columns
 * as before would no longer fill the element.
 */
export function drawByGpu(terminal: Terminal, onCellSize: () => void): () => void {
  let isOver = false;
  const load = async () => {
    const { WebglAddon } = await import("@xterm/addon-webgl");
    if (isOver) return;
    const addon = new WebglAddon();
    addon.onContextLoss(() => {
      addon.dispose();
      if (!isOver) onCellSize();
    });
    terminal.loadAddon(addon);
    onCellSize();
  };
  load().catch(() => undefined);
  return () => {
    isOver = true;
    for (const canvas of terminal.element?.querySelectorAll("canvas") ?? []) {
      canvas.getContext("webgl2")?.getExtension("WEBGL_lose_context")?.loseContext();
    }
  };
}
