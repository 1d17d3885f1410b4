/*
 * Lists the brand profiles and opens the dialog that edits one of them. An existing client opens
 * directly by its slug. A new client first goes through a prompt for the name, from which the slug
 * is made. Nothing is stored by that prompt: the client joins the list only after its profile has
 * been saved and the list has been read again.
 */
import { useState } from "react";
import { clientSlugOf } from "../../../common/designs/slugs.js";
import { MonoText } from "../../kit/badge.js";
import { Button } from "../../kit/button.js";
import { PromptDialog } from "../../kit/prompt-dialog.js";
import { cloudRead, rpc } from "../../kit/rpc.js";
import { clientAddressNote, NO_ADDRESS } from "../../shell/publish/client-options.js";
import { ReadState } from "../../shell/read-state.js";
import { SettingsSection } from "../dialog/settings-section.js";
import { BrandProfileDialog } from "./brand-profile-dialog.js";
import { withReason } from "./brand-texts.js";

/** Lists the brand profiles of the team's clients. */
export default function BrandProfilesSettings() {
  // A profile may have an empty name. Its row then shows the slug as the title and leaves out the
  // separate slug label.
  const profiles = rpc.brand.list.useQuery(undefined, cloudRead);
  const [isAsking, setAsking] = useState(false);
  // The client whose dialog is open, or null if none is. `name` is set only for a client that
  // comes from the prompt, so that the dialog can fill it in.
  const [open, setOpen] = useState<{ slug: string; name?: string } | null>(null);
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
        failure={(sentence) => withReason("Could not load brand profiles", sentence)}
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
                    onClick={() => setOpen({ slug })}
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
          label="Client name"
          hint={clientAddressNote}
          placeholder="Acme Co"
          confirmLabel="Continue"
          tryAnswer={(name) => {
            // The slug identifies the client in every later request, so a name that yields none is
            // refused with an error before the dialog can open.
            if (!clientSlugOf(name)) throw new Error(NO_ADDRESS);
          }}
          onConfirm={(name) => {
            // React applies both updates in one render, so the prompt gives way to the profile
            // dialog without a gap. A name whose slug is already in use opens the existing
            // profile.
            setAsking(false);
            setOpen({ slug: clientSlugOf(name), name });
          }}
          onCancel={() => setAsking(false)}
        />
      )}
      {open && (
        <BrandProfileDialog clientSlug={open.slug} newName={open.name} onClose={() => setOpen(null)} />
      )}
    </SettingsSection>
  );
}
