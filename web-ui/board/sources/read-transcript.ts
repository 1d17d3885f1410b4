const NOT_READABLE = "Failed to read file — is it a valid .docx or text file?";

/** Returns the text of a Word, text or Markdown file. Throws an error with a message for the user. */
export async function readTranscript(file: File): Promise<string> {
  const name = file.name.toLowerCase();
  const isWord = name.endsWith(".docx");
  if (!isWord && !/\.(txt|md)$/.test(name) && !file.type.startsWith("text/")) {
    throw new Error(`Unsupported file type. Use .docx or .txt/.md (got "${file.name}")`);
  }
  const text = await (isWord ? readWord(file) : file.text()).catch(() => {
    throw new Error(NOT_READABLE);
  });
  if (!text.trim()) throw new Error("File is empty or contains no readable text");
  return text;
}

async function readWord(file: File): Promise<string> {
  const { readDocxText } = await import("../../shell/read-docx.js");
  return readDocxText(file);
}
