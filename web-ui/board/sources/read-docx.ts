import mammoth from "mammoth";

/** The text of a Word file. */
export async function readDocxText(file: Blob): Promise<string> {
  const { value } = await mammoth.extractRawText({ arrayBuffer: await file.arrayBuffer() });
  return value;
}
