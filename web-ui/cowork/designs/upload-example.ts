import { EXAMPLE_FILE_RE } from "../../../common/designs/uploads.js";

const WRONG_KIND = "Upload a .zip, .html, .pdf, .docx, an image, or a discovery brief (.yml)";

/** Uploads a file for an agent that works on a design. Returns the server's id for it. */
export async function uploadDesignExample(
  file: File,
  wrongKind = WRONG_KIND,
): Promise<{ uploadId: string; filename: string }> {
  if (!EXAMPLE_FILE_RE.test(file.name)) throw new Error(wrongKind);
  const response = await fetch(`/api/upload-design?${new URLSearchParams({ filename: file.name })}`, {
    method: "POST",
    headers: { "content-type": "application/octet-stream" },
    body: file,
  });
  const answer = await response.json().catch(() => null);
  if (!response.ok || !answer?.uploadId) throw new Error(answer?.error || "Upload failed");
  return answer;
}
