import { useId } from "react";
import { webAddress } from "../../../common/web-address.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { ExternalLink } from "../../kit/external-link.js";
import { Failure } from "../../kit/failure.js";
import { ClashNote } from "../../kit/forms/clash-note.js";
import { useSavedText } from "../../kit/forms/saved-field.js";
import { SavedTexts } from "../../kit/forms/saved-texts.js";
import { Icon } from "../../kit/icon.js";
import { Input } from "../../kit/input.js";
import { showToast } from "../../kit/toast-store.js";
import { useIsShown } from "../../kit/use-is-shown.js";
import { changeSite } from "./site-changes.js";
import type { Site } from "./site-rules.js";

/** The unsaved texts by site id. If a filter hides a row, a refused text is still there when the row returns. */
const texts = new SavedTexts("live-url");

/** Shows the saved address until the user types, and saves the new one when the field loses the focus. */
export function LiveUrlCell({ site }: { site: Site }) {
  const { id, name, liveUrl } = site;
  const errorId = useId();
  const isShown = useIsShown();
  const save = async (typed: string) => {
    try {
      await changeSite(id, { liveUrl: typed });
    } catch (error) {
      // If the field no longer exists, `useSavedText` reports the error.
      if (isShown()) showToast(errorSentence(error), "error");
      throw error;
    }
  };
  const { error, clash, control } = useSavedText(liveUrl ?? "", save, texts.textOf(id));
  const address = webAddress(liveUrl);
  return (
    <>
      <div className="flex items-center gap-1">
        <Input
          aria-label={`Live URL of ${name}`}
          aria-invalid={error !== null}
          aria-describedby={error === null ? undefined : errorId}
          inputMode="url"
          autoCapitalize="none"
          spellCheck={false}
          placeholder="https://…"
          {...control}
          onKeyDown={(event) => {
            if (event.key === "Enter" && !event.nativeEvent.isComposing) event.currentTarget.blur();
          }}
        />
        {/* The space is reserved even without a link, so that all fields end at the same position. */}
        <span className="w-7 shrink-0">
          {address && (
            <ExternalLink
              href={address}
              title={`Open ${address}`}
              aria-label={`Open ${name}`}
              className="flex size-7 items-center justify-center rounded-control text-muted transition-colors hover:bg-surface-2 hover:text-ink"
            >
              <Icon name="link" className="size-3.5" />
            </ExternalLink>
          )}
        </span>
      </div>
      <Failure id={errorId} className="mt-1 text-label">
        {clash ? null : error}
      </Failure>
      {clash && <ClashNote label="The live URL" {...clash} />}
    </>
  );
}
