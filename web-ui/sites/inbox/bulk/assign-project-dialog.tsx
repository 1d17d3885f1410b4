/*
 * Saves which project a sender's mails match, starting from one row of a bulk run. Three queries
 * fill the dialog: all projects, the suggested project, and the sender's possible mappings, either
 * a whole domain or one address. The suggestion and the first mapping are the defaults until the
 * user chooses otherwise. Assigning sends both choices with the thread, and success refreshes the
 * thread lists.
 */
import { skipToken } from "@tanstack/react-query";
import { useState } from "react";
import { Button } from "../../../kit/button.js";
import { errorSentence } from "../../../kit/error-sentence.js";
import { Field } from "../../../kit/field.js";
import { Spinner } from "../../../kit/loading.js";
import { Modal } from "../../../kit/modal.js";
import { Pills } from "../../../kit/pills.js";
import { emptyListText } from "../../../kit/read-failure.js";
import { rpc } from "../../../kit/rpc.js";
import { SearchableSelect } from "../../../kit/searchable-select.js";
import { showToast } from "../../../kit/toast-store.js";
import { useAction } from "../../../kit/use-action.js";
import { refreshThreads } from "../list/thread-list.js";
import type { RunRow } from "./stored-run.js";

/** Lets the user choose the project that a sender belongs to. */
export function AssignProjectDialog({ row, onClose }: { row: RunRow; onClose: () => void }) {
  const { threadId, from, subject, suggestedSlug } = row;
  const projects = rpc.project.list.useQuery();
  // Without a suggested slug, `skipToken` keeps the query from running. If the lookup fails, the
  // field just starts empty.
  const suggested = rpc.project.get.useQuery(suggestedSlug ? { slug: suggestedSlug } : skipToken, {
    retry: false,
  }).data;
  // `undefined` means that the user hasn't touched the field, so the suggestion applies. `null`
  // means that no project is chosen, and doesn't bring the suggestion back.
  const [picked, setPicked] = useState<string | null>();
  const [kind, setKind] = useState<"domain" | "email">();
  const [error, setError] = useState<string | null>(null);
  // Empty while loading or after a failure. The pills are then hidden, the text says "The sender",
  // and `kind` is sent as `undefined`.
  const { data: mappings = [] } = rpc.inbox.senderMappings.useQuery({ from }, { retry: false });
  const savedAs = (wanted: "domain" | "email") => mappings.find((each) => each.kind === wanted)?.value ?? "";
  // Before the user picks a kind, no mapping matches `undefined`, so the first one counts.
  const saved = mappings.find((mapping) => mapping.kind === kind) ?? mappings[0];
  const slug = picked === undefined ? (suggested?.id ?? null) : picked;
  const assign = useAction(rpc.inbox.assignProject, {
    onDone: ({ mapping }, input) => {
      // Uses the slug that was sent, since `picked` is `undefined` if the user kept the
      // suggestion.
      const name = projects.data?.find(({ id }) => id === input.slug)?.name ?? "the project";
      showToast(`${mapping.value} now matches ${name}.`, "success");
      void refreshThreads();
    },
    onFailed: (failure) => setError(errorSentence(failure)),
  });
  return (
    <Modal
      open
      size="sm"
      title="Assign project"
      isBusy={assign.isBusy}
      onClose={onClose}
      footer={
        <>
          <Button type="button" variant="ghost" disabled={assign.isBusy} onClick={onClose}>
            Cancel
          </Button>
          <Button
            type="button"
            variant="primary"
            disabled={!slug || assign.isBusy}
            onClick={() => slug && assign.run({ threadId, from, slug, kind: saved?.kind }, onClose)}
          >
            {assign.isBusy && <Spinner />}
            Assign
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-4">
        <p className="wrap-anywhere">{`${subject || "(no subject)"} · ${from}`}</p>
        {mappings.length > 1 && saved && (
          <Pills
            label="Whose mails"
            isLabelHidden
            options={{ domain: `Everybody at ${savedAs("domain")}`, email: `Only ${savedAs("email")}` }}
            value={saved.kind}
            onChange={setKind}
          />
        )}
        <p className="text-muted wrap-anywhere">
          {`${saved?.value ?? "The sender"} is saved on the project you pick, and this thread belongs to it from now on. Answers may use what the team knows of the project.`}
        </p>
        <Field label="Project" error={error}>
          <SearchableSelect
            value={slug}
            options={(projects.data ?? []).map(({ id, name }) => ({ value: id, label: name }))}
            placeholder="Search projects…"
            emptyLabel={emptyListText(projects, "No projects")}
            loading={projects.isPending}
            onChange={(id) => {
              setPicked(id);
              // The message was about the previous choice.
              setError(null);
            }}
          />
        </Field>
      </div>
    </Modal>
  );
}
