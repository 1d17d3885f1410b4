import { describe, expect, it } from "vitest";
import { type EditorConfig, type EditorRecord, EditorRecordStore } from "./editor-record.js";

/** A server whose record other windows can change too. */
function connect(first: EditorRecord) {
  const server = { editor: first, refusal: "", failures: [] as string[] };
  const store = new EditorRecordStore();
  store.connect({
    read: async () => ({ editor: server.editor }),
    write: async (editor): Promise<EditorConfig> => {
      if (server.refusal) throw new Error(server.refusal);
      server.editor = editor;
      return { editor };
    },
    reportFailure: (error) => server.failures.push(String(error)),
  });
  store.receive({ editor: server.editor });
  return { server, store };
}

describe("EditorRecordStore", () => {
  it("keeps two quick changes and a change from another window", async () => {
    const { server, store } = connect({ keymap: "default" });
    server.editor = { keymap: "default", palette: "nord" };
    const written = [store.change({ keymap: "vim" }), store.change({ keepAwakeDuringTurns: false })];
    expect(store.get()?.editor).toEqual({ keymap: "vim", keepAwakeDuringTurns: false });
    await Promise.all(written);
    const expected = { keymap: "vim", palette: "nord", keepAwakeDuringTurns: false };
    expect(server.editor).toEqual(expected);
    expect(store.get()?.editor).toEqual(expected);
  });

  it("shows the stored values after a refused change, and still saves the next one", async () => {
    const { server, store } = connect({ keymap: "emacs" });
    server.refusal = "config.json could not be read";
    const refused = store.change({ keymap: "vim" });
    expect(store.get()?.editor?.keymap).toBe("vim");
    await refused;
    expect(server.failures).toEqual(["Error: config.json could not be read"]);
    expect(store.get()?.editor?.keymap).toBe("emacs");
    server.refusal = "";
    await store.change({ keymap: "jetbrains" });
    expect(server.editor.keymap).toBe("jetbrains");
  });

  it("ignores changes until the record has been read, and doesn't notify listeners of an equal record", async () => {
    const store = new EditorRecordStore();
    await store.change({ keymap: "vim" });
    expect(store.get()).toBeUndefined();
    let drawings = 0;
    store.subscribe(() => {
      drawings += 1;
    });
    store.receive({ editor: { keymap: "vim" } });
    store.receive({ editor: { keymap: "vim" } });
    expect(drawings).toBe(1);
  });
});
