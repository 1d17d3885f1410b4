/** Where the parts of a ZIP archive lie, and how they are recognised. */
const LIST_END = { signature: 0x06054b50, minBytes: 22, count: 10, listStart: 16 };
const LIST_ENTRY = {
  signature: 0x02014b50,
  bytes: 46,
  method: 10,
  packedSize: 20,
  nameLength: 28,
  start: 42,
};
const FILE = { bytes: 30, nameLength: 26 };
const DEFLATED = 8;

const USUAL_DOCUMENT = "word/document.xml";

/** Parts of a paragraph that nobody reads: its form, what was deleted, field codes, and pictures' second versions. */
const UNREAD = new Set(["pPr", "rPr", "del", "moveFrom", "instrText", "Fallback"]);
const MARKS = new Map([
  ["tab", "\t"],
  ["br", "\n"],
  ["cr", "\n"],
  ["noBreakHyphen", "-"],
]);

/** The text of a Word file, one paragraph to a line. A Word file is a ZIP archive of XML files. */
export async function readDocxText(file: Blob): Promise<string> {
  const parts = listParts(new DataView(await file.arrayBuffer()));
  const relations = await readXml(parts, "_rels/.rels");
  const main = Array.from(relations?.getElementsByTagName("Relationship") ?? []).find((relation) =>
    relation.getAttribute("Type")?.endsWith("/officeDocument"),
  );
  const path = main?.getAttribute("Target")?.replace(/^\//, "") ?? USUAL_DOCUMENT;
  const document = await readXml(parts, path);
  if (!document) throw new Error(`The file has no ${path}.`);
  return textOf(document.documentElement).trimEnd();
}

interface Part {
  bytes: Uint8Array<ArrayBuffer>;
  isDeflated: boolean;
}

/** By path. */
function listParts(archive: DataView<ArrayBuffer>): Map<string, Part> {
  const u16 = (at: number) => archive.getUint16(at, true);
  const u32 = (at: number) => archive.getUint32(at, true);
  // A comment may stand behind the list's end.
  let end = archive.byteLength - LIST_END.minBytes;
  while (u32(end) !== LIST_END.signature) end--;

  const parts = new Map<string, Part>();
  let entry = u32(end + LIST_END.listStart);
  for (let left = u16(end + LIST_END.count); left > 0; left--) {
    if (u32(entry) !== LIST_ENTRY.signature) throw new Error("The archive's list is damaged.");
    const lengthsAt = entry + LIST_ENTRY.nameLength;
    const [name, extra, comment] = [u16(lengthsAt), u16(lengthsAt + 2), u16(lengthsAt + 4)];
    const path = new TextDecoder().decode(new Uint8Array(archive.buffer, entry + LIST_ENTRY.bytes, name));
    const start = u32(entry + LIST_ENTRY.start);
    const content = start + FILE.bytes + u16(start + FILE.nameLength) + u16(start + FILE.nameLength + 2);
    parts.set(path, {
      bytes: new Uint8Array(archive.buffer, content, u32(entry + LIST_ENTRY.packedSize)),
      isDeflated: u16(entry + LIST_ENTRY.method) === DEFLATED,
    });
    entry += LIST_ENTRY.bytes + name + extra + comment;
  }
  return parts;
}

async function readXml(parts: Map<string, Part>, path: string): Promise<Document | null> {
  const part = parts.get(path);
  if (!part) return null;
  const packed = new Blob([part.bytes]).stream();
  const stream = part.isDeflated ? packed.pipeThrough(new DecompressionStream("deflate-raw")) : packed;
  return new DOMParser().parseFromString(await new Response(stream).text(), "application/xml");
}

function textOf(element: Element): string {
  const { localName } = element;
  if (UNREAD.has(localName)) return "";
  if (localName === "t") return element.textContent ?? "";
  const inside = Array.from(element.children, textOf).join("");
  return (MARKS.get(localName) ?? "") + inside + (localName === "p" ? "\n" : "");
}
