/*
 * Tests Word files, PDFs and whole deliveries by reading back the text of what was made. Word
 * files are checked as plain text or as the XML inside their zip archive, and PDFs are printed by
 * a real Chromium that a script in the sandbox starts under the name of Google Chrome. The
 * delivery tests replace the ports with small fakes and override only what a case needs. Each test
 * gets a new sandbox, so files and scripts don't carry over.
 */
import { chmodSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { strFromU8, unzipSync } from "fflate";
import { beforeEach, describe, expect, it } from "vitest";
import { openSandbox, type Sandbox } from "../../../test/bench/index.js";
import { docxText, pdfText } from "../../lib/documents/document-text.js";
import { buildWordDocument } from "../../lib/documents/word-document.js";
import { RpcError } from "../../lib/rpc-error.js";
import { type DeliveryPorts, deliverChipResult } from "./deliver-result.js";
import { printHtmlToPdf } from "./print-pdf.js";

let sandbox: Sandbox;
beforeEach(() => {
  sandbox = openSandbox({ apply: true });
});

it("puts each list item on its own line in a Word file", async () => {
  // The title equals the first heading and appears only once in the result. `#tag` has no space
  // after its sign, so it is text and not a heading, while `<b>` stays visible as typed.
  const body = "# Plan\n\n- one\n- **two** <b>\n\n#### four\n\n#tag\nnext [page](https://a.test)";
  const bytes = await buildWordDocument({ title: "Plan", body, description: "End" });
  expect(await docxText(bytes)).toBe("Plan\none\ntwo <b>\nfour\n#tag\nnext page\nEnd");
});

it("turns an agent's br tags into line breaks in a Word file, and leaves out HTML comments", async () => {
  // Comments occur both as a block of their own and inside a cell, and the br tags both in a cell
  // and in a paragraph.
  const body = "<!-- draft -->\n\n| a | b |\n|---|---|\n| one<br>two | c <!-- ? --> |\n\nend<br/>here";
  expect(await docxText(await buildWordDocument({ title: "Plan", body }))).toBe(
    "Plan\na | b |\none\ntwo | c |\nend\nhere",
  );
});

it("numbers the steps in a Word file like the page does, even with text between them", async () => {
  // "3. three" continues the first list, because it follows step 2. "3. from three" comes after a
  // heading and begins a list that starts at 3, and the last step begins another at 1.
  const body = "1. one\n2. two\n\nA word.\n\n3. three\n\n# More\n\n3. from three\n\nNew.\n\n1. one again";
  const { "word/document.xml": text, "word/numbering.xml": lists } = unzipSync(
    await buildWordDocument({ title: "Steps", body }),
  );
  // Each numbered paragraph names its list by an id, so equal ids mean that Word continues
  // counting.
  const ids = [...strFromU8(text ?? expect.fail()).matchAll(/<w:numId w:val="(\d+)"/g)].map(([, id]) => id);
  expect(ids).toEqual([ids[0], ids[0], ids[0], ids[3], ids[4]]);
  // The last two ids above are compared with themselves, which proves nothing. Three different ids
  // among five steps prove that both begin new lists.
  expect(new Set(ids).size).toBe(3);
  expect(strFromU8(lists ?? expect.fail())).toContain('<w:start w:val="3"/>');
});

it("lets Hebrew and Arabic texts of a Word file run from the right", async () => {
  const sentence = "שדרוג מ-Basic (₪900) ל-Premium (₪1,500)";
  const body = `${sentence}\n\nFrom Basic to שלום\n\n| 1. السعر | Price |\n|---|---|\n\nשל 3D: \`a()\``;
  const file = await buildWordDocument({ title: "שלום", body, description: sentence });
  const paragraphs = strFromU8(unzipSync(file)["word/document.xml"] ?? expect.fail()).split("</w:p>");
  // Lists the texts of a paragraph's runs. A run marked as right-to-left is wrapped in an array,
  // and `flatMap` removes only the outer array, so `[["שלום"]]` is a paragraph with one such run.
  const runsOf = (paragraph: string | undefined) =>
    (paragraph?.split("</w:r>") ?? []).flatMap((run) => {
      const [, text] = />([^<>]+)<\/w:t>/.exec(run) ?? [];
      return text ? [run.includes("<w:rtl/>") ? [text] : text] : [];
    });
  // Latin words and the plan names stay left-to-right inside the Hebrew sentence, while the prices
  // and brackets between them belong to the Hebrew runs.
  const wanted = [["שדרוג מ-"], "Basic", [" (₪900) ל-"], "Premium", [" (₪1,500)"]];
  const fromRight = paragraphs.filter((each) => /<w:bidi\/>/.test(each)).map(runsOf);
  // In order: the title, the sentence, the Arabic cell, the last paragraph and the description.
  // The cell starts with a digit, but its first letter is Arabic, so it runs from the right. The
  // cell "Price" is not among them.
  expect(fromRight).toEqual([[["שלום"]], wanted, [["1. السعر"]], [["של "], "3D", [": "], "a()"], wanted]);
  // A paragraph that starts with Latin letters keeps its direction, but its Hebrew word is still
  // marked.
  expect(runsOf(paragraphs[2])).toEqual(["From Basic to ", ["שלום"]]);
});

describe("a PDF", () => {
  // Puts a script in place of Google Chrome. A second call replaces the first script, which lets
  // one test print successfully and then fail.
  const chrome = (script: string) => {
    const path = join(sandbox.binDir, "google-chrome");
    writeFileSync(path, `#!/bin/sh\n${script}\n`);
    chmodSync(path, 0o755);
  };

  it("is printed without running the page's scripts, and an earlier file stays if printing fails", async () => {
    const target = join(sandbox.home, "output/result.pdf");
    // Chromium refuses to start as root, as is common in containers, unless its own sandbox is
    // turned off.
    chrome('exec /usr/bin/chromium --no-sandbox "$@"');
    // If the script ran, it would replace "Still" with "Ran", so finding "Still" in the PDF shows
    // that it didn't.
    const html = `<!doctype html><html><body><p id=a>Still</p><script>document.body.textContent="Ran"</script>`;
    expect(await printHtmlToPdf(html, target)).toEqual({ ok: true });
    const printed = readFileSync(target);
    expect(await pdfText(printed)).toContain("Still");
    chrome("exit 1");
    expect(await printHtmlToPdf(html, target)).toEqual({ error: "The PDF couldn't be made." });
    expect(readFileSync(target)).toEqual(printed);
    // Checked after one success and one failure, so both must remove their temporary folders.
    expect(readdirSync(sandbox.tmpDir).filter((name) => name.startsWith("coworker-pdf-"))).toEqual([]);
  });

  it("needs Google Chrome", async () => {
    const printed = await printHtmlToPdf("x", join(sandbox.home, "a.pdf"), null);
    expect(printed).toEqual({ error: "Making a PDF needs Google Chrome on this computer." });
  });
});

describe("a delivery", () => {
  // By default Gmail is connected and drafts work, but a Google Doc ends as a Word file and a
  // Google Sheet fails.
  const ports = (more: Partial<DeliveryPorts> = {}): DeliveryPorts => ({
    exportDoc: async () => ({ status: "local", localPath: "/a.docx" }),
    exportSheet: async () => ({ status: "failed" }),
    printPdf: async () => ({ ok: true }),
    gmailConnected: async () => true,
    createDraft: async () => "d1",
    record: async () => {},
    ...more,
  });
  it("contains the same text in every format, without any markup", async () => {
    // Besides entities and unclosed tags, the page contains text that looks like Markdown: a star
    // at the start, `90*200*20`, underscores and "1. Januar". None of it may turn into formatting
    // or disappear.
    const page = [
      "<h1>Angebot f&uuml;r Gr&ouml;&szlig;e &amp; Licht</h1><p>Guten Tag &ndash; <b>hier</b> sind sie:</p>",
      "<table><tr><th>Leistung<th>Preis<tr><td>Planung<td>1.200&nbsp;&euro;</table>",
      "<dl><dt>Lieferzeit<dd>Zwei Wochen</dl>",
      // Agents are told to embed pictures in the page.
      `<img src="data:image/png;base64,${"A".repeat(2_000_000)}">`,
      "<p>* zzgl. USt., Ma&szlig;e 90*200*20 cm, [1] siehe preis_liste_</p><p>1. Januar 2027",
    ].join("\n");
    const words =
      "Angebot für Größe & Licht Guten Tag – hier sind sie: Leistung Preis Planung 1.200 € Lieferzeit Zwei Wochen " +
      "* zzgl. USt., Maße 90*200*20 cm, [1] siehe preis_liste_ 1. Januar 2027";
    const chrome = join(sandbox.binDir, "google-chrome");
    writeFileSync(chrome, '#!/bin/sh\nexec /usr/bin/chromium --no-sandbox "$@"\n', { mode: 0o755 });
    const made: { title: string; text: string }[] = [];
    const deliver = (
      format: "google-doc" | "pdf" | "page",
      destination: "google-drive" | "app" | "gmail-draft",
    ) =>
      deliverChipResult(
        {
          ...{ choice: { format, destination }, title: "Run", workspacePath: sandbox.home },
          read: async (path, maxBytes) => {
            // The picture alone has 2,000,000 characters, more than the limit for a table, so a
            // page must be read with the larger limit.
            expect(maxBytes).toBeGreaterThan(page.length);
            // There is no text version, so the mail's plain text has to come from the page.
            return path.endsWith(".html") ? Buffer.from(page) : missing();
          },
        },
        ports({
          exportDoc: async ({ title, body }) => {
            made.push({ title, text: await docxText(await buildWordDocument({ title, body })) });
            return { status: "exported", docUrl: "https://docs.google.com/document/d/1" };
          },
          printPdf: printHtmlToPdf,
          // `push` returns the new length, so the id counts the entries: the Google Doc is the
          // first and this draft becomes "d2".
          createDraft: async ({ subject, body }) => `d${made.push({ title: subject, text: body })}`,
        }),
      );
    await deliver("google-doc", "google-drive");
    await deliver("page", "gmail-draft");
    const pdf = await deliver("pdf", "app");
    expect(pdf).toMatchObject({ kind: "pdf", name: "angebot-für-größe-licht.pdf" });
    const printed = readFileSync(join(sandbox.home, "output/result.pdf"));
    // `pdfText` marks where a page begins, and this mark isn't part of the document.
    made.push({ title: "Angebot für Größe & Licht", text: (await pdfText(printed)).replace("[page 1]", "") });
    for (const { title, text } of made) {
      expect(title).toBe("Angebot für Größe & Licht");
      // The formats separate the cells of a row in different ways.
      expect(text.replace(/[\s|]+/g, " ").trim()).toBe(words);
    }
    // Without this, the loop would also pass if a format had added no text.
    expect(made).toHaveLength(3);
  });

  // The test above can use this although it is defined later, because tests only run after the
  // whole `describe` block was evaluated.
  const missing = async () => {
    throw new RpcError("NOT_FOUND", "That file isn't there anymore.");
  };

  it("refuses to create a draft without Gmail before it reads any file", async () => {
    // Fails the test if the delivery touches a file, which proves that Gmail is checked first.
    const read = async () => {
      throw new Error("was read");
    };
    const choice = { format: "pdf", destination: "gmail-draft" } as const;
    const delivery = { choice, title: "T", workspacePath: "/w", read };
    const outcome = await deliverChipResult(delivery, ports({ gmailConnected: async () => false }));
    expect(outcome).toEqual({
      error: "Connect Gmail in Settings → Connections → Integrations to save drafts.",
    });
  });

  it("puts a page and its plain text into a draft, and reports if there is no page yet", async () => {
    const drafts: unknown[] = [];
    const choice = { format: "page", destination: "gmail-draft" } as const;
    const read = async (path: string) =>
      path.endsWith(".html") ? Buffer.from("<h1>Hi</h1><p>You") : missing();
    const createDraft = async (draft: unknown) => `d${drafts.push(draft)}`;
    const delivery = { choice, title: "T", workspacePath: "/w", read };
    expect(await deliverChipResult(delivery, ports({ createDraft }))).toEqual({
      kind: "gmail-draft",
      draftId: "d1",
    });
    // The subject is the page's heading "Hi" and not the run's title "T". The HTML is passed on
    // unchanged.
    expect(drafts).toEqual([{ subject: "Hi", body: "Hi\n\nYou", bodyHtml: "<h1>Hi</h1><p>You" }]);
    expect(await deliverChipResult({ ...delivery, read: missing }, ports())).toEqual({
      error: "The run hasn't written output/result.html yet.",
    });
  });
});
