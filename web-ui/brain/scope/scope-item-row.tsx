/*
 * Renders one scope item with its status, its source reference and the work linked to it, and lets
 * the user unlink that work. The links sit in a collapsed `details` element whose summary shows
 * the counts by kind. Unlinking runs through `useScopeChange`, which gives the link's row its busy
 * state and error. After a successful unlink, a toast offers to create the link again; that undo
 * runs outside the row and so reports its own errors.
 */
import { memo } from "react";
import type { ScopeItem, ScopeLink } from "../../../common/records/scope.js";
import { scopeLinkInput, scopeUnlinkInput } from "../../../common/scope/save.js";
import { Badge } from "../../kit/badge.js";
import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Failure } from "../../kit/failure.js";
import { Icon } from "../../kit/icon.js";
import { server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import {
  type ScopeItemStatus,
  scopeItemStatusLabels,
  scopeItemStatusTones,
  shortItemId,
} from "../../shell/scope/labels.js";
import { refreshScope } from "../../shell/scope/scope-work.js";
import { linkCounts, linkKindLabels } from "./scope-texts.js";
import { useScopeChange } from "./use-scope-change.js";

interface ScopeItemRowProps {
  slug: string;
  item: ScopeItem;
  status: ScopeItemStatus;
  links: readonly ScopeLink[];
}

/**
 * Memoized, so a row is skipped while its props keep their identity. The parent therefore has to
 * pass the same `links` array for unchanged links. The `content-visibility` style lets the browser
 * skip layout and painting of rows off screen, with 4rem as the height it assumes before a row was
 * first rendered.
 */
export const ScopeItemRow = memo(({ slug, item, status, links }: ScopeItemRowProps) => (
  <li className="flex flex-col gap-1 border-t border-hairline px-4 py-2.5 [contain-intrinsic-size:auto_4rem] [content-visibility:auto]">
    <div className="flex flex-wrap items-baseline gap-x-2.5 gap-y-1">
      <Badge tone={scopeItemStatusTones[status]} className="w-22 justify-center">
        {scopeItemStatusLabels[status]}
      </Badge>
      <span className="min-w-0 flex-1 basis-60 font-medium wrap-anywhere">
        {item.title}
        <span title={item.id} className="ml-2 font-mono text-label font-normal text-faint">
          {shortItemId(item.id)}
        </span>
      </span>
      <SourceReference item={item} />
    </div>
    {links.length === 0 ? (
      <p className="text-label text-faint">No linked work</p>
    ) : (
      <details>
        <summary className="w-fit cursor-pointer text-label text-muted">{linkCounts(links)}</summary>
        <ul className="flex flex-col pt-1">
          {links.map((link) => (
            <ItemLinkRow key={link.id} slug={slug} link={link} />
          ))}
        </ul>
      </details>
    )}
  </li>
));

/**
 * An unverified reference is still shown, with a warning, so that the user can look it up in the
 * document.
 */
function SourceReference({ item: { sourceRef, sourceVerified } }: { item: ScopeItem }) {
  if (sourceVerified) return <span className="text-label text-faint wrap-anywhere">{sourceRef}</span>;
  return (
    <span
      title="The document text does not back this reference"
      className="text-label text-warn wrap-anywhere"
    >
      <Icon name="warning" className="mr-1 size-3.5 align-[-0.15rem]" />
      {sourceRef} · Reference not found
    </span>
  );
}

function ItemLinkRow({ slug, link }: { slug: string; link: ScopeLink }) {
  // Called once for each link, not once for the item, so a running unlink disables the button of
  // its own row and an error appears beside the link it belongs to.
  const { isBusy, error, run } = useScopeChange(slug);
  return (
    <li className="flex min-h-8 flex-wrap items-center gap-x-3 text-label">
      <span className="w-14 text-faint">{linkKindLabels[link.kind]}</span>
      <span className="min-w-0 flex-1 truncate" title={link.title || link.ref}>
        {link.title || link.ref}
      </span>
      {link.kind === "pr" && link.prState && <span className="text-muted">{link.prState}</span>}
      <Failure>{error}</Failure>
      <Button
        type="button"
        variant="ghost"
        size="sm"
        disabled={isBusy}
        onClick={({ currentTarget }) => void run(() => unlink(slug, link), currentTarget)}
      >
        Unlink
      </Button>
    </li>
  );
}

/**
 * Removes a link between an item and the work for it. Offers to undo that, because this link is never suggested again.
 */
async function unlink(slug: string, link: ScopeLink): Promise<void> {
  // Awaited before the toast appears. If the server refuses, the error goes to the caller's `run`
  // and no undo is offered for a link that still exists.
  await server.sow.unlink.mutate(scopeUnlinkInput(slug, link));
  // Creates the link again from the `link` object captured here, so it works although the row may
  // be gone by then. For the same reason a failure is shown as a toast and not in the row.
  const undo = async () => {
    await server.sow.link
      .mutate(scopeLinkInput(slug, link))
      .catch((error: unknown) => showToast(errorSentence(error), "error", { about: link.title }));
    // Runs after a failed undo too, because the `catch` above has already handled the error. The
    // page then shows what the server holds in either case.
    await refreshScope(slug);
  };
  // The key contains the link's id, so unlinking two links gives two separate undo offers. `about`
  // falls back to the reference if the title is empty, as the row's own text does.
  showToast(`${linkKindLabels[link.kind]} unlinked.`, "info", {
    key: `scope unlink ${link.id}`,
    sticky: true,
    about: link.title || link.ref,
    actions: [{ label: "Undo", run: () => void undo() }],
  });
}
