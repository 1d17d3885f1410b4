import { readFileSync } from "node:fs";
import { get } from "node:http";
import { homedir } from "node:os";
import { join, resolve } from "node:path";

const ANSWER_LIMIT_MS = 2_000;

/**
 * Finds the running server that uses the user's data. Null if none answers. Doesn't import the program's modules,
 * because they may not be built yet.
 */
export async function findRunningServer(cwd) {
  const folder = process.env.PLENARA_DATA_DIR || process.env.ORVELLO_DATA_DIR;
  const dataDir = folder ? resolve(cwd, folder) : join(homedir(), ".plenara");
  try {
    const { pid, port } = JSON.parse(readFileSync(join(dataDir, "owner.json"), "utf8"));
    return (await isPlenara(port)) ? { pid, port } : null;
  } catch {
    return null;
  }
}

/** Doesn't use `fetch`, because that refuses some ports on which a server may listen. */
function isPlenara(port) {
  return new Promise((done) => {
    const signal = AbortSignal.timeout(ANSWER_LIMIT_MS);
    const request = get({ host: "127.0.0.1", port, path: "/api/health", agent: false, signal }, (answer) => {
      let body = "";
      answer.setEncoding("utf8");
      answer.on("data", (text) => {
        body += text;
      });
      answer.on("error", () => done(false));
      answer.on("end", () => done(answer.statusCode === 200 && isOurs(body)));
    });
    request.on("error", () => done(false));
  });
}

function isOurs(body) {
  try {
    return JSON.parse(body).app === "plenara";
  } catch {
    return false;
  }
}
