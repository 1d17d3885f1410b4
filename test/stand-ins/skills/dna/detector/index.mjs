// The skill's checker: `index.mjs --geo --json <folder>`. Accepts every page with a description.
import { readFileSync } from "node:fs";
import { join } from "node:path";

const page = readFileSync(join(process.argv.at(-1), "index.html"), "utf8");
const isGood = page.includes('name="description"');
const finding = { severity: "warn", id: "meta", name: "Description", fix: "Add a meta description." };
const result = isGood
  ? { score: 92, grade: "A", checks: [], findings: [], exitCode: 0 }
  : { score: 40, grade: "D", checks: [], findings: [finding], exitCode: 1 };
process.stdout.write(`${JSON.stringify(result)}\n`);
process.exitCode = result.exitCode;
