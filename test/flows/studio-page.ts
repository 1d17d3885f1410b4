import type { Page } from "playwright-core";

/** The editor's page in its frame: what it heard, and what it can be made to say. */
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
