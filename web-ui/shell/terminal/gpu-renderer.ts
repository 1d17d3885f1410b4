import type { Terminal } from "@xterm/xterm";

/**
 * Lets the graphics card draw, if there is one. Otherwise the emulator keeps its own renderer. Returns the function
 * that ends this, which must be called before the terminal is disposed: browsers allow a page only a few graphics
 * contexts, and take a while to notice that one is no longer used.
 *
 * The cells of this renderer are whole pixels wide, unlike the emulator's own. So `onCellSize` is called after each
 * change of the renderer, because the old number of columns would no longer fill the element.
 */
export function drawByGpu(terminal: Terminal, onCellSize: () => void): () => void {
  let hasEnded = false;
  const load = async () => {
    const { WebglAddon } = await import("@xterm/addon-webgl");
    if (hasEnded) return;
    const addon = new WebglAddon();
    addon.onContextLoss(() => {
      addon.dispose();
      if (!hasEnded) onCellSize();
    });
    terminal.loadAddon(addon);
    onCellSize();
  };
  load().catch(() => undefined);
  return () => {
    hasEnded = true;
    for (const canvas of terminal.element?.querySelectorAll("canvas") ?? []) {
      canvas.getContext("webgl2")?.getExtension("WEBGL_lose_context")?.loseContext();
    }
  };
}
