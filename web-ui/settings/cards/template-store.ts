/*
 * Sends changes of templates to the server and reports how they went. Two stores with the same
 * shape hold the requests and wording for personal and team templates, and `useTemplateChanges`
 * builds the same three mutations from whichever it is given. After a success it refreshes that
 * store's cached list, from which the templates are shown.
 */
import { useMutation } from "@tanstack/react-query";
import type { TaskTemplate } from "../../../common/task-template.js";
import { confirmDialog } from "../../kit/dialog-queue.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { pageCache } from "../../shell/page-cache.js";
import { type TemplateDraft, type TemplateInput, templateBefore } from "./template-draft.js";

/** The requests that change the personal or the team's templates, and the words for these templates in messages. */
interface TemplateStore {
  /**
   * Starts the success messages and, in lower case, ends the dialog's title: "Team template" gives
   * "Delete team template".
   */
  name: string;
  question: string;
  create(input: TemplateInput): Promise<unknown>;
  /**
   * `began` carries the values from before the edit, which let the server tell the user's changes
   * from those of others.
   */
  update(input: TemplateInput & { id: string; began?: object }): Promise<unknown>;
  remove(input: { id: string }): Promise<unknown>;
  refresh(): Promise<unknown>;
}

export const personalTemplates: TemplateStore = {
  name: "Template",
  question: "Delete this template?",
  create: (input) => server.config.saveTemplate.mutate(input),
  update: (input) => server.config.updateTemplate.mutate(input),
  remove: (input) => server.config.deleteTemplate.mutate(input),
  refresh: () => pageCache.config.getTemplates.invalidate(),
};

export const teamTemplates: TemplateStore = {
  name: "Team template",
  question: "Delete this team template for everyone?",
  create: (input) => server.teamTemplates.create.mutate(input),
  update: (input) => server.teamTemplates.update.mutate(input),
  remove: (input) => server.teamTemplates.remove.mutate(input),
  refresh: () => pageCache.teamTemplates.list.invalidate(),
};

export function useTemplateChanges(store: TemplateStore) {
  const report = (done: string, failed: string) => ({
    onSuccess: () => {
      showToast(`${store.name} ${done}`, "success");
      // Returned so that the mutation stays pending until the refresh is done. A dialog that waits
      // for `save` therefore closes when the list is already up to date.
      return store.refresh();
    },
    onError: (error: unknown) => showToast(`${failed}: ${errorSentence(error)}`, "error"),
  });
  // The store's functions are passed on without their object, so they must not use `this`.
  const creation = useMutation({ mutationFn: store.create, ...report("saved", "Save failed") });
  const update = useMutation({ mutationFn: store.update, ...report("updated", "Update failed") });
  const removal = useMutation({ mutationFn: store.remove, ...report("deleted", "Delete failed") });
  return {
    isSaving: creation.isPending || update.isPending,
    deletingId: removal.isPending ? removal.variables.id : null,
    /** Creates a new template if `template` is null. If saving fails, shows the error and rejects. */
    save(template: TaskTemplate | null, input: TemplateInput, began: TemplateDraft): Promise<unknown> {
      if (!template) return creation.mutateAsync(input);
      // For a template that sets just `planMode`, `began` has its texts and skills but `planMode`
      // as the only option, although the draft holds a value for each.
      return update.mutateAsync({ ...input, id: template.id, began: templateBefore(began, template) });
    },
    async remove(id: string) {
      const options = { title: `Delete ${store.name.toLowerCase()}`, confirmLabel: "Delete", danger: true };
      // `mutate` doesn't return a promise, so `remove` resolves once the request has started, and
      // a failure shows up as a toast instead of a rejection. If the user declines, nothing is
      // sent.
      if (await confirmDialog(store.question, options)) removal.mutate({ id });
    },
  };
}
