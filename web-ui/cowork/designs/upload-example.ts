import { EXAMPLE_FILE_RE } from "../../../common/designs/uploads.js";

const WRONG_KIND = "Upload a .zip, .html, .pdf, .docx, an image, or a discovery brief (.yml)";

/** Keeps a file that a design is to follow, and gives the id under which the server has it. */
export async function uploadDesignExample(file: File): Promise<{ uploadId: string; filename: string }> {
  if (!EXAMPLE_FILE_RE.test(file.name)) throw new Error(WRONG_KIND);
  const response = await fetch(`/api/upload-design?${new URLSearchParams({ filename: file.name })}`, {
    method: "POST",
    headers: { "content-type": "application/octet-stream" },
    body: file,
  });
  const answer = await response.json().catch(() => null);
  if (!response.ok || !answer?.uploadId) throw new Error(answer?.error || "Upload failed");
  return answer;
}
