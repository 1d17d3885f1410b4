/*
 * Renders the form for a new review link on top of the shared draft from `useNewLink`. Each field
 * shows its value from the draft and writes only its own part back through `change`. Submitting
 * passes the current values to `createLink`, which runs on its own, and the outcome returns
 * through `failure` and `isBusy`. The project is either picked from a list or named as a new one.
 */
import { Button } from "../../kit/button.js";
import { Failure } from "../../kit/failure.js";
import { Field } from "../../kit/field.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { Input } from "../../kit/input.js";
import { rpc } from "../../kit/rpc.js";
import { optionsOf, Select } from "../../kit/select.js";
import { createLink, isComplete, useNewLink } from "./new-link.js";

/** Lets the user create the address with which a client reviews their website. */
export function NewReviewLinkForm() {
  const { draft, failure, isBusy } = useNewLink();
  const { value: link, change } = draft;
  const projects = rpc.project.list.useQuery();
  // Only projects with `cloudSynced` are offered. They are sorted by name, and since `filter` and
  // `map` make new arrays, the sort leaves the query's own data as it was. While projects are
  // loading, the select holds just "Choose a project".
  const shared = (projects.data ?? [])
    .filter(({ cloudSynced }) => cloudSynced)
    .map(({ id, name }) => ({ value: id, label: name }))
    .sort((a, b) => a.label.localeCompare(b.label));
  // Switching between a new and an existing project changes this flag alone. The typed name and
  // the chosen project both stay in the draft, so switching back brings the earlier entry up
  // again.
  const { isNewProject } = link;
  return (
    <form
      aria-labelledby="new-review-link"
      onSubmit={(event) => {
        // Without this, the browser would submit the form itself and load a page.
        event.preventDefault();
        // Pressing Enter in a field arrives here too. `createLink` checks for completeness itself,
        // so it doesn't depend on the disabled button.
        createLink(link);
      }}
      className="flex flex-col gap-3 rounded-card border border-hairline bg-surface-1 p-4"
    >
      <h4 id="new-review-link" className="font-medium">
        New review link
      </h4>
      <div className="grid grid-cols-[repeat(auto-fit,minmax(min(14rem,100%),1fr))] gap-3">
        <Field label="Site address">
          <Input
            value={link.url}
            placeholder="https://www.example.com"
            autoCapitalize="none"
            spellCheck={false}
            onChange={({ target }) => change({ url: target.value })}
          />
        </Field>
        <Field label="Site name">
          <Input
            value={link.name}
            placeholder="Name (optional)"
            onChange={({ target }) => change({ name: target.value })}
          />
        </Field>
        {isNewProject ? (
          <Field label="Project name">
            <Input
              value={link.projectName}
              placeholder="New project name"
              onChange={({ target }) => change({ projectName: target.value })}
            />
          </Field>
        ) : (
          <Field label="Project">
            <Select value={link.projectId} onChange={({ target }) => change({ projectId: target.value })}>
              {optionsOf([{ value: "", label: "Choose a project" }, ...shared])}
            </Select>
          </Field>
        )}
      </div>
      <Failure>{failure}</Failure>
      <div className="flex flex-wrap gap-2">
        <Button type="submit" variant="primary" disabled={!isComplete(link) || isBusy}>
          {isBusy ? "Creating…" : "Create link"}
        </Button>
        <Button type="button" variant="ghost" onClick={() => change({ isNewProject: !isNewProject })}>
          {isNewProject ? "Choose a project" : "New project"}
        </Button>
        <UnsavedMark draft={draft} />
      </div>
    </form>
  );
}
