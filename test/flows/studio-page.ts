import type { Page } from "playwright-core";

/** Returns functions that read what the editor in its frame has received, and make it send messages. */
export function editorOf(page: Page) {
  const frame = page.frameLocator('iframe[title="Fennick editor"]');
  return {
    shows: (designId: string) => frame.getByRole("heading", { name: designId, exact: true }).waitFor(),
    heard: async (type: string): Promise<Record<string, unknown>[]> => {
      const texts = await frame.locator("li").allTextContents();
      return texts.map((text) => JSON.parse(text)).filter((message) => message.type === type);
    },
    async say(type: string, fields: object = {}) {
      await frame.getByRole("textbox").fill(JSON.stringify(fields));
      await frame.getByRole("button", { name: type, exact: true }).click();
    },
  };
}
