/*
 * Lists linked work that has lost its item and lets the user move each link to a current item or
 * drop it. The list draws one row per link, and each row holds its own selection and its own
 * change state. Both actions go through the run function of useScopeChange, which catches errors
 * and reloads the scope afterwards.
 */
import { useState } from "react";
import type { ScopeDocument, ScopeLink } from "../../../common/records/scope.js";
import { scopeRelinkInputs, scopeUnlinkInput } from "../../../common/scope/save.js";
import { Button } from "../../kit/button.js";
import { Failure } from "../../kit/failure.js";
import { server } from "../../kit/rpc.js";
import { Select } from "../../kit/select.js";
import { ScopeNotice } from "../../shell/scope/scope-notice.js";
import { linkKindLabels } from "./scope-texts.js";
import { useScopeChange } from "./use-scope-change.js";

interface UnassignedLinksProps {
  slug: string;
  doc: ScopeDocument;
  links: readonly ScopeLink[];
}

/** Linked work whose item was removed from the scope. */
export function UnassignedLinks({ slug, doc, links }: UnassignedLinksProps) {
  if (links.length === 0) return null;
  return (
    <ScopeNotice tone="warn" title="Links to re-assign">
      <p>
        These links point to items the new version removed. Move each one to a current item, or unlink it.
      </p>
      <ul className="flex flex-col">
        {links.map((link) => (
          <UnassignedLinkRow key={link.id} slug={slug} doc={doc} link={link} />
        ))}
      </ul>
    </ScopeNotice>
  );
}

/**
 * Busy state and error belong to this row, so a slow or failed change leaves the controls of the
 * other rows usable.
 */
function UnassignedLinkRow({ slug, doc, link }: { slug: string; doc: ScopeDocument; link: ScopeLink }) {
  // The empty string matches the "Choose an item…" option and keeps Re-link disabled until an item
  // is picked. Unlink does not depend on it.
  const [itemId, setItemId] = useState("");
  const { isBusy, error, run } = useScopeChange(slug);
  const relink = async () => {
    const inputs = scopeRelinkInputs(slug, link, itemId);
    // The new link is made before the old one is removed. If this call fails, the error skips the
    // unlink and the work keeps its old link. In the opposite order, a failure halfway would leave
    // the work with no link.
    await server.sow.link.mutate(inputs.link);
    await server.sow.unlink.mutate(inputs.unlink);
  };
  // Falls back to the ref when the title is empty. The label also names the select for screen
  // readers, which tells the rows apart.
  const label = `${linkKindLabels[link.kind]} ${link.title || link.ref}`;
  return (
    <li className="flex flex-wrap items-center gap-2 py-1.5">
      <span className="min-w-0 flex-1 basis-48 truncate" title={label}>
        {label}
      </span>
      <div className="w-56">
        <Select
          aria-label={`Item for ${label}`}
          value={itemId}
          disabled={isBusy}
          onChange={({ target }) => setItemId(target.value)}
        >
          <option value="">Choose an item…</option>
          {doc.milestones.map(({ id, name }) => (
            <optgroup key={id} label={name}>
              {doc.items
                .filter(({ milestoneId }) => milestoneId === id)
                .map((item) => (
                  <option key={item.id} value={item.id}>
                    {item.title}
                  </option>
                ))}
            </optgroup>
          ))}
        </Select>
      </div>
      <Button
        type="button"
        size="sm"
        disabled={isBusy || !itemId}
        onClick={({ currentTarget }) => void run(relink, currentTarget)}
      >
        Re-link
      </Button>
      <Button
        type="button"
        variant="ghost"
        size="sm"
        disabled={isBusy}
        onClick={({ currentTarget }) =>
          void run(() => server.sow.unlink.mutate(scopeUnlinkInput(slug, link)), currentTarget)
        }
      >
        Unlink
      </Button>
      <Failure>{error}</Failure>
    </li>
  );
}
