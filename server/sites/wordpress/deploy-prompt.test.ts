import { expect, it } from "vitest";
import type { StudioBundle } from "../studio/studio-exports.js";
import { wordpressDeployPrompt } from "./deploy-prompt.js";
import type { DeploySource, DeployTarget, StudioDeploySource } from "./deploy-target.js";

const sum = (digit: string) => digit.repeat(64);
const bundle: StudioBundle = {
  files: ["studio-engine.js", "scene.glb"],
  sha256: { "studio-engine.js": sum("a"), "scene.glb": sum("b"), "page.css": sum("c") },
  mountScript: '<script>mount([{"selector":"#hero \\u003e .sky"},{"selector":"#team"}])</script>',
};
const record = {
  ...{ siteUrl: "https://acme.example", rirorazProfile: "acme-prod", designId: "acme__Site 1" },
  publishUrl: "https://designs.example/acme/v1/",
  pages: [{ source: "index.html", slug: "home", id: 116 }],
  snippets: [{ slug: "fennick-acme-site-1", id: 143 }],
  assets: { "studio-engine.js": sum("0") },
};
const studio: StudioDeploySource = {
  ...{ kind: "studio", designId: "acme__Site 1", publishUrl: "https://designs.example/acme/v2" },
  ...{ designDir: "/designs/acme/output", dnaFile: "/designs/acme/design-dna.yml", bundle },
};
const bySsh: DeployTarget = {
  ...{ siteUrl: "https://acme.example", authMethod: "ssh-alias", sshAlias: "prod" },
  ...{ wpcliAlias: "@prod", rirorazProfile: "acme-prod" },
};
const byPassword: DeployTarget = {
  ...{ siteUrl: "https://acme.example/", authMethod: "password", host: "ssh.acme.example", port: 2222 },
  ...{ username: "deploy", rirorazProfile: "acme-prod" },
};
const design: DeploySource = { kind: "dna", dnaName: "Acme", dnaUrl: "https://designs.example/acme/v2/" };
const scoped = { scope: "body.fennick-acme", stylesheets: { page: "page.css" } };
const changes = { record, changedPages: ["index.html", "new.html"], changedAssets: ["studio-engine.js"] };

// These texts decide what an agent does to a live site, so every change must show up here.
it.each<[string, DeploySource, "deploy" | "update", DeployTarget, string?]>([
  ["design", design, "deploy", bySsh],
  ["design-update", design, "update", { ...bySsh, sshAlias: undefined }],
  ["password-site", design, "deploy", byPassword, "/data/wp-deploy-creds/c1.json"],
  ["export", studio, "deploy", bySsh],
  [
    "scoped-export",
    { ...studio, dnaFile: null, bundle: { ...bundle, scoped } },
    "deploy",
    { ...byPassword, host: undefined, port: undefined },
  ],
  ["export-update", { ...studio, update: changes }, "update", bySsh],
  ["engine-update", { ...studio, update: { ...changes, changedPages: [] } }, "update", bySsh],
])("writes the prompt for a deploy: %s", async (name, source, mode, site, credsPath) => {
  const sshHint = "SSH access is configured for this project.";
  const prompt = wordpressDeployPrompt({ source, mode, site, sshHint, credsPath });
  await expect(`${prompt}\n`).toMatchFileSnapshot(`./prompts/${name}.txt`);
});
