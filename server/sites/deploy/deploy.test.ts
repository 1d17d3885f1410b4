/*
 * Takes one hosting run through the app's procedures from start to success. It checks that the
 * first three steps need no person, that the run then stops until the form recipients are
 * confirmed, and that the files sent differ from the design only in the form addresses.
 */
import { readdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import { getDeployScratchDir } from "../../store/paths.js";
import { openDeploys, SITE } from "./deploy.fixture.js";

const CONTACT =
  '<form name="Contact" action="https://formsubmit.co/ann@acme.example"><button>Send</button></form>';
/**
 * A harder form to read: attributes without quotes, no name, and an address without a mail
 * recipient. The label must therefore come from the button, and the recipient is expected to be
 * null.
 */
const ORDER =
  "<form data-endpoint=https://formsubmit.co/ajax/1a2b><input type=submit value=Order></form>\r\n";

describe("a run to staging", () => {
  it("needs a person only to confirm who gets the mails of the forms", async () => {
    const files = {
      "index.html": `<h1>Acme</h1>\n${CONTACT}`,
      "order.htm": ORDER,
      "a.css": "a {\n}\n",
      "b.js": "",
    };
    // `export-ignore` makes Git leave matching files out of an archive. The stylesheet must be
    // sent all the same.
    const { app, deploys, shared } = await openDeploys({
      ...files,
      ".gitattributes": "*.css export-ignore\n",
    });
    // With `autocrlf`, Git turns LF into CRLF on checkout. The expected files below keep their own
    // line ends, so this setting must not affect them. The flag "a" keeps what the file already
    // holds.
    await writeFile(join(shared.sandbox.home, ".gitconfig"), "[core]\n\tautocrlf = true\n", { flag: "a" });
    const { id: runId } = await app.deploy.start({
      siteId: SITE.id,
      playbook: "hosting",
      environment: "staging",
    });
    const next = () => app.deploy.runNext({ runId });
    for (const key of ["preflight", "fetch", "stage"]) {
      expect(await next()).toMatchObject({ message: null });
      expect(deploys.step(runId, key)).toMatchObject({ status: "passed" });
    }
    expect((await next()).message).toBe("Confirm the form recipients waits for a person.");

    const forms = deploys.step(runId, "stage").data.forms;
    expect(forms).toMatchObject([
      { page: "index.html", label: "Contact", service: "formsubmit", recipient: "ann@acme.example" },
      { page: "order.htm", label: "Order", service: "formsubmit", recipient: null },
    ]);
    // The recorded data has no known type, hence the array check. The second form had no
    // recipient, so the person's answer supplies one.
    const confirmed = (Array.isArray(forms) ? forms : []).map((form) => ({
      ...form,
      confirmedRecipient: "ann@acme.example",
      source: "scan",
    }));
    // Sign-off fields are strings, so the list travels as JSON. The step has idx 3 because it
    // follows the three steps above.
    await app.deploy.signOff({ runId, idx: 3, fields: { forms: JSON.stringify(confirmed) } });
    await next();

    const sent = Object.fromEntries(
      [...(deploys.files.get(runId) ?? [])].map(([path, { bytes }]) => [path, Buffer.from(bytes).toString()]),
    );
    const [one, two] = confirmed.map(({ key }) => `/_kelvaro/forms/${key}`);
    // The comparison covers the whole set of paths, so it also fails if `.gitattributes` is sent
    // or the empty `b.js` is left out.
    expect(sent).toEqual({
      "index.html": files["index.html"].replace("https://formsubmit.co/ann@acme.example", `${one}`),
      "order.htm": ORDER.replace("https://formsubmit.co/ajax/1a2b", `${two}`),
      "a.css": "a {\n}\n",
      "b.js": "",
    });
    while (deploys.run(runId).status === "active") {
      await app.deploy.run({ runId });
      await next();
    }
    expect(deploys.run(runId).status).toBe("succeeded");
    // One more call after the run has ended must not fail, and no scratch folder may be left after
    // it.
    await next();
    expect(await readdir(getDeployScratchDir())).toEqual([]);
  });
});
