import { useState } from "react";
import { MonoText } from "../../kit/badge.js";
import { Button } from "../../kit/button.js";
import { PromptDialog } from "../../kit/prompt-dialog.js";
import { cloudRead, rpc } from "../../kit/rpc.js";
import { ReadState } from "../../shell/read-state.js";
import { SettingsSection } from "../dialog/settings-section.js";
import { BrandProfileDialog } from "./brand-profile-dialog.js";
import { becauseOf } from "./brand-texts.js";

/** How the team's clients want to be seen. */
export default function BrandProfilesSettings() {
  const profiles = rpc.brand.list.useQuery(undefined, cloudRead);
  const [isAsking, setAsking] = useState(false);
  const [open, setOpen] = useState<string | null>(null);
  return (
    <SettingsSection
      title="Brands"
      hint="Per-client brand profiles, shared with the whole team. Used to pre-fill and enhance the DNA design brief."
      action={
        <Button type="button" size="sm" onClick={() => setAsking(true)}>
          + New client
        </Button>
      }
    >
      <ReadState
        query={profiles}
        waiting="Loading brand profiles…"
        failure={(sentence) => becauseOf("Could not load brand profiles", sentence)}
      >
        {(list) =>
          list.length === 0 ? (
            <p className="text-muted">No brand profiles yet.</p>
          ) : (
            <ul
              aria-label="Brand profiles"
              className="divide-y divide-hairline rounded-card border border-hairline"
            >
              {list.map(({ client_slug: slug, name }) => (
                <li key={slug} className="flex items-center gap-3 px-3 py-2">
                  <span className="min-w-0 truncate" title={name || slug}>
                    {name || slug}
                  </span>
                  {name && (
                    <MonoText className="min-w-0 truncate rounded-pill bg-surface-2 px-2 py-0.5">
                      {slug}
                    </MonoText>
                  )}
                  <Button
                    type="button"
                    size="sm"
                    className="ml-auto"
                    aria-label={`Edit ${name || slug}`}
                    onClick={() => setOpen(slug)}
                  >
                    Edit
                  </Button>
                </li>
              ))}
            </ul>
          )
        }
      </ReadState>
      {isAsking && (
        <PromptDialog
          title="New client"
          label="Client slug"
          hint="A short identifier, e.g. the project slug."
          placeholder="acme-co"
          confirmLabel="Continue"
          onConfirm={(slug) => {
            setAsking(false);
            setOpen(slug);
          }}
          onCancel={() => setAsking(false)}
        />
      )}
      {open !== null && <BrandProfileDialog clientSlug={open} onClose={() => setOpen(null)} />}
    </SettingsSection>
  );
}
