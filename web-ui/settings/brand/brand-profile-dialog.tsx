/*
 * Edits the brand profile of one client in a dialog. The stored profile is read anew each time and
 * becomes the base of a draft, the form writes its changes into that draft, and saving sends them
 * to the server. Closing goes through the draft scope, which can keep the dialog open, except
 * after a successful save. For a client without a profile, the name typed when adding the client
 * is filled in first.
 */
import { useEffect, useEffectEvent, useState } from "react";
import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Field } from "../../kit/field.js";
import { DraftKind, type DraftScope } from "../../kit/forms/drafts.js";
import { OwnDrafts } from "../../kit/forms/own-drafts.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../kit/forms/use-draft.js";
import { Input, Textarea } from "../../kit/input.js";
import { Modal } from "../../kit/modal.js";
import { cloudRead, longCall, rpc, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { pageCache } from "../../shell/page-cache.js";
import { ReadState } from "../../shell/read-state.js";
import { fieldsOf, type ProfileFields, profileOf } from "./profile-fields.js";

interface BrandProfileDialogProps {
  clientSlug: string;
  /** The name of a client that was just added. */
  newName?: string | undefined;
  onClose: () => void;
}

/**
 * Shared by all dialogs. `useDraft` tells the drafts apart by the client's slug.
 */
const drafts = new DraftKind<ProfileFields>("client-brand");

/**
 * Supplies the draft scope from outside, because `OpenDialog` needs it to ask before leaving.
 */
export function BrandProfileDialog(props: BrandProfileDialogProps) {
  return <OwnDrafts>{(scope) => <OpenDialog {...props} scope={scope} />}</OwnDrafts>;
}

function OpenDialog(props: BrandProfileDialogProps & { scope: DraftScope }) {
  const { clientSlug, newName, onClose, scope } = props;
  // Not cached, so that the dialog always starts with the current values.
  const profile = rpc.brand.get.useQuery({ clientSlug }, { ...cloudRead, gcTime: 0 });
  // `undefined` means that no reply has come yet. `null` is a reply too: the client has no
  // profile, and the form opens with the fields made from null.
  const isLoaded = profile.data !== undefined;
  const draft = useDraft(drafts, clientSlug, fieldsOf(profile.data ?? null));
  const isUnknown = profile.data === null;
  // An effect event sees the latest name and draft without being a dependency of the effect. The
  // effect can thus depend on `isUnknown` alone and does not put the name back while the user
  // edits it.
  const nameClient = useEffectEvent(() => newName && draft.change({ name: newName }));
  // Runs only for a client without a profile. If the new name leads to a slug that already has
  // one, the stored name stays.
  useEffect(() => {
    if (isUnknown) nameClient();
  }, [isUnknown]);
  const [isSaving, setSaving] = useState(false);
  // Serves both the Cancel button and the modal's own closing.
  const leave = async () => {
    if (await scope.confirmLeave()) onClose();
  };
  const save = async () => {
    setSaving(true);
    try {
      // The changed fields go at the top level of the request and the values from `began` beside
      // them, both converted by `profileOf` from form text to the profile's form.
      await draft.save((changes, began) =>
        server.brand.upsert.mutate({ clientSlug, ...profileOf(changes), began: profileOf(began) }, longCall),
      );
      showToast("Brand profile saved", "success");
      // Not awaited, so the dialog closes without waiting for the lists to load again.
      void pageCache.brand.list.invalidate();
      void pageCache.brand.get.invalidate({ clientSlug });
      onClose();
    } catch (error) {
      showToast(`Save failed: ${errorSentence(error)}`, "error");
      // Only a failure ends the busy state here, so the user can try again with the draft intact.
      // After a success, `onClose` ends the dialog.
      setSaving(false);
    }
  };
  return (
    <Modal
      open
      size="lg"
      title={`Brand profile: ${clientSlug}`}
      isBusy={isSaving}
      onClose={() => void leave()}
      footer={
        <>
          <UnsavedMark draft={draft} />
          <Button type="button" variant="ghost" disabled={isSaving} onClick={() => void leave()}>
            Cancel
          </Button>
          <Button
            type="button"
            variant="primary"
            disabled={!isLoaded || isSaving}
            onClick={() => void save()}
          >
            {isSaving ? "Saving…" : "Save"}
          </Button>
        </>
      }
    >
      {isLoaded ? (
        <ProfileForm fields={draft.value} disabled={isSaving} onChange={draft.change} />
      ) : (
        <ReadState query={profile}>{() => null}</ReadState>
      )}
    </Modal>
  );
}

/**
 * The order here is the order on screen. `as const` keeps each key a literal type, so that
 * `fields[key]` is checked against `ProfileFields`.
 */
const formFields = [
  { key: "name", label: "Name", placeholder: "Client / brand name" },
  {
    key: "description",
    label: "Description",
    placeholder: "What the brand does, who it serves, its tone.",
    rows: 3,
  },
  {
    key: "vision",
    label: "Vision",
    placeholder: "Where the brand is headed; the feeling it should convey.",
    rows: 3,
  },
  {
    key: "competitors",
    label: "Competitors (one URL per line)",
    placeholder: "https://competitor.example",
    rows: 3,
  },
  { key: "future", label: "Future", placeholder: "Growth plans, new markets, future vision.", rows: 3 },
  { key: "tone", label: "Tone", placeholder: "e.g. confident, playful, understated" },
  { key: "targetAudience", label: "Target audience", placeholder: "Who the brand speaks to" },
] as const;

interface ProfileFormProps {
  fields: ProfileFields;
  disabled: boolean;
  onChange: (change: Partial<ProfileFields>) => void;
}

function ProfileForm({ fields, disabled, onChange }: ProfileFormProps) {
  return (
    <div className="flex flex-col gap-4">
      {formFields.map(({ key, label, ...entry }) => {
        // `entry` holds the placeholder and, for longer texts, `rows`. Having `rows` is what
        // selects a `Textarea` below.
        const props = {
          ...entry,
          value: fields[key],
          disabled,
          // Reports only the edited field, such as `{ tone: "calm" }`, so the others are not
          // marked as changed.
          onChange: ({ target }: { target: { value: string } }) => onChange({ [key]: target.value }),
        };
        return (
          <Field key={key} label={label}>
            {"rows" in entry ? <Textarea {...props} /> : <Input {...props} />}
          </Field>
        );
      })}
    </div>
  );
}
