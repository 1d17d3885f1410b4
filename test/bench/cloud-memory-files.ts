import { createHash } from "node:crypto";
import type { CloudHandler, Route } from "./cloud-http.js";

/** A file of a project's memory, as the cloud stores it. */
export interface CloudFile {
  /** Exactly as it was sent. */
  text: string;
  etag: string;
  uploaded: string;
}

export class CloudBrain {
  private readonly projects = new Map<string, Map<string, CloudFile>>();

  /** Returns a project's files by their keys. */
  files(slug: string): Map<string, CloudFile> {
    const files = this.projects.get(slug) ?? new Map<string, CloudFile>();
    this.projects.set(slug, files);
    return files;
  }

  /** Changes a file, as a colleague's machine would. */
  put(slug: string, key: string, text: string): CloudFile {
    const etag = createHash("md5").update(text).digest("hex");
    const file = { text, etag, uploaded: new Date().toISOString() };
    this.files(slug).set(key, file);
    return file;
  }
}

export function memoryFileRoutes(brain: CloudBrain): [Route, CloudHandler][] {
  return [
    [
      "GET /api/brain/*/**",
      (_, slug = "", key = "") => {
        const file = brain.files(slug).get(key);
        if (!file) return { status: 404, json: { error: "Not found" } };
        return { text: file.text, headers: { "content-type": "text/plain; charset=utf-8" } };
      },
    ],
    [
      "PUT /api/brain/*/**",
      ({ text }, slug = "", key = "") => {
        const { etag } = brain.put(slug, key, text);
        return { json: { success: true, etag } };
      },
    ],
    [
      "GET /api/brain/*/_index",
      (_, slug = "") => ({
        json: [...brain.files(slug)].map(([key, { etag, uploaded }]) => ({ key, etag, uploaded })),
      }),
    ],
  ];
}
