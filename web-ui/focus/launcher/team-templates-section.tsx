/*
 * Shows the templates shared with the team and lets the user start a session from one or delete
 * one. A template without MCP servers is used at once, while one that has them first opens a
 * question, and both ways end in `take`. Deleting also asks first. Each dialog is open exactly
 * while its state holds a template, so setting that state to null closes it.
 */
import { useState } from "react";
import { Button } from "../../kit/button.js";
import { ConfirmDialog } from "../../kit/confirm-dialog.js";
import { counted } from "../../kit/counted.js";
import { EmptyList } from "../../kit/empty-list.js";
import { Icon } from "../../kit/icon.js";
import { IconButton } from "../../kit/icon-button.js";
import { Modal } from "../../kit/modal.js";
import { type RpcOutputs, rpc } from "../../kit/rpc.js";
import { SurfaceCard } from "../../kit/surface-card.js";
import { useAction } from "../../kit/use-action.js";
import { timeAgo } from "../../shell/card-texts.js";
import { pageCache } from "../../shell/page-cache.js";
import { shortModelLabel } from "../model/texts.js";
import { SectionHeading } from "./section-heading.js";
import { refreshTemplates, useTeamTemplates } from "./session-list.js";
import { McpServerList } from "./share-template-dialog.js";

/**
 * Derived from the server's answer, so a change to that answer shows up here as a type error.
 */
type TeamTemplate = RpcOutputs["focus"]["sharedTemplates"]["list"]["templates"][number];

const EMPTY = "Templates your team shares show up here. Share one of yours from its card.";

interface TeamTemplatesSectionProps {
  /**
   * Called with the id of the session that the server returned for the used template.
   */
  onOpen: (sessionId: string) => void;
}

export function TeamTemplatesSection({ onOpen }: TeamTemplatesSectionProps) {
  const { data, error } = useTeamTemplates();
  // Holds the whole template, not just a flag, because the question names its author and lists its
  // servers.
  const [asked, setAsked] = useState<TeamTemplate | null>(null);
  const [deleted, setDeleted] = useState<TeamTemplate | null>(null);
  // Using a template adds a session, so the cached session list is out of date afterwards.
  const use = useAction(rpc.focus.sharedTemplates.use, { onDone: () => pageCache.focus.list.invalidate() });
  const remove = useAction(rpc.focus.sharedTemplates.remove, { onDone: refreshTemplates });
  // An error replaces the section only if there is no data. If a later read fails, the templates
  // that were already loaded stay visible.
  if (!data && error) {
    return (
      <section>
        <SectionHeading title="Team Templates" />
        <p className="text-blocked">Could not load the team's templates: {error.message}</p>
      </section>
    );
  }
  // Renders nothing while the first answer is loading or if sharing is not enabled. Both early
  // returns must stay below the hooks, because React needs the same hooks in each render.
  if (!data?.enabled) return null;
  // `includeMcp` is the user's answer to the question. Templates without servers skip the question
  // and pass false.
  const take = ({ id }: TeamTemplate, includeMcp: boolean) => {
    setAsked(null);
    use.run({ id, includeMcp }, (session) => onOpen(session.id));
  };
  // All cards get the same `use.isBusy`, so while one template is being used, the Use buttons of
  // the others are disabled too.
  return (
    <section>
      <SectionHeading title="Team Templates" count={data.templates.length} />
      {data.templates.length === 0 && <EmptyList>{EMPTY}</EmptyList>}
      <ul className="grid grid-cols-[repeat(auto-fill,minmax(min(250px,100%),1fr))] gap-4">
        {data.templates.map((template) => (
          <li key={template.id} className="min-w-0">
            <TemplateCard
              template={template}
              isBusy={use.isBusy}
              onUse={() => (template.mcp.length > 0 ? setAsked(template) : take(template, false))}
              onDelete={() => setDeleted(template)}
            />
          </li>
        ))}
      </ul>
      {asked && (
        <Modal
          open
          title="This template runs MCP servers"
          onClose={() => setAsked(null)}
          footer={
            <>
              <Button type="button" size="sm" onClick={() => take(asked, false)}>
                Use without MCP servers
              </Button>
              <Button type="button" variant="primary" size="sm" onClick={() => take(asked, true)}>
                Use with these MCP servers
              </Button>
            </>
          }
        >
          <p>
            {asked.author} shared these. A server runs on this computer when the session starts. Secret values
            were left out; fill them in from the session's setup.
          </p>
          <McpServerList servers={asked.mcp} />
        </Modal>
      )}
      {deleted && (
        <ConfirmDialog
          title="Delete from the team?"
          message={`${deleted.name} stops being shared with the team. Sessions already made from it and the author's own template are kept.`}
          confirmLabel="Delete"
          onCancel={() => setDeleted(null)}
          onConfirm={() => {
            remove.run({ id: deleted.id });
            // Closes the dialog without waiting for the server. The id was already passed on, so
            // clearing the state doesn't affect the request.
            setDeleted(null);
          }}
        />
      )}
    </section>
  );
}

interface TemplateCardProps {
  template: TeamTemplate;
  /**
   * True while any template of the section is being used, not just this one.
   */
  isBusy: boolean;
  onUse: () => void;
  onDelete: () => void;
}

/**
 * If the template isn't valid, a warning replaces the summary and Use is disabled. Deleting
 * depends on `canDelete` alone, so it can still be possible.
 */
function TemplateCard({ template, isBusy, onUse, onDelete }: TemplateCardProps) {
  const { name, author, updatedAt, canDelete, valid } = template;
  return (
    <SurfaceCard interactive={false} className="flex h-full flex-col gap-1.5 p-3">
      <div className="flex items-start gap-2">
        <h4 title={name} className="min-w-0 flex-1 truncate font-semibold">
          {name}
        </h4>
        {canDelete && (
          <IconButton label={`Delete ${name} from the team`} size="sm" onClick={onDelete}>
            <Icon name="trash" />
          </IconButton>
        )}
      </div>
      <p className="truncate text-label text-muted">{["by", author, "·", ageOf(updatedAt)].join(" ")}</p>
      <p className={valid ? "text-muted" : "text-warn"}>
        {valid ? summaryOf(template) : "Update Plenara to use this template."}
      </p>
      <Button
        type="button"
        size="sm"
        aria-label={`Use ${name}`}
        disabled={!valid || isBusy}
        onClick={onUse}
        className="mt-auto self-start"
      >
        Use
      </Button>
    </SurfaceCard>
  );
}

/**
 * Returns how long ago something happened. Accepts texts and numbers, because team clouds return times in more than one
 * format.
 */
function ageOf(time: string | number): string {
  // A number is taken as milliseconds since 1970. A text must be a date: the digits of such a
  // number as text give an invalid date.
  const date = new Date(time);
  // The check must come first, because toISOString throws on an invalid date.
  return Number.isNaN(date.getTime()) ? "" : timeAgo(date.toISOString());
}

/**
 * Without a project, model or skills but with one MCP server, the result is "any folder · 1 MCP".
 */
function summaryOf({ project, runtime, model, skillCount, mcp }: TeamTemplate): string {
  // Parts that don't apply become false, null or empty. The local runtime takes precedence, so its
  // model isn't named.
  const parts = [
    project?.name ?? "any folder",
    runtime === "local" ? "local model" : model && shortModelLabel(model),
    skillCount > 0 && counted(skillCount, "skill"),
    mcp.length > 0 && `${mcp.length} MCP`,
  ];
  // Drops the parts that don't apply before joining, so no separator is left without a text.
  return parts.filter(Boolean).join(" · ");
}
