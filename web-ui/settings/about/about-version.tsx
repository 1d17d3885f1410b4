/*
 * Renders the settings rows that tell which version is running, whether the page runs in the
 * desktop app or a browser, and which third-party notices apply. The version comes from the server
 * through a query, while the notices are fetched as a text file only when the user presses Show. A
 * single state value drives the notices row: its button, its error and its text all follow from
 * it.
 */
import { useState } from "react";
import { Button } from "../../kit/button.js";
import { isDesktopApp } from "../../kit/desktop-app.js";
import { rpc } from "../../kit/rpc.js";
import { SettingsRow, SettingsSection } from "../dialog/settings-section.js";

export default function AboutVersion() {
  // The answer never counts as stale, so it isn't requested again while it is cached. Until it
  // arrives, or if the request fails, the row shows "Unknown".
  const version = rpc.config.version.useQuery(undefined, { staleTime: Number.POSITIVE_INFINITY }).data;
  return (
    <SettingsSection title="This version">
      <SettingsRow
        label="Plenara"
        hint="Updates arrive on the release feed; the desktop app installs them itself."
        control={<span className="digits">{version ? `v${version.version}` : "Unknown"}</span>}
      />
      <SettingsRow
        label="Installed as"
        hint="A browser tab is served by whichever machine is running the server."
        control={isDesktopApp() ? "Desktop app" : "Browser"}
      />
      <ThirdPartyNotices />
    </SettingsSection>
  );
}

function ThirdPartyNotices() {
  // An open text is kept in an object, so typeof tells it apart from the three words, whatever the
  // text contains.
  const [notices, setNotices] = useState<{ text: string } | "closed" | "reading" | "failed">("closed");
  const toggle = async () => {
    // Closing drops the text, so the next Show fetches it again.
    if (typeof notices === "object") return setNotices("closed");
    setNotices("reading");
    const text = await readNotices();
    // After a failure the button is enabled again and still says Show, so another press retries.
    setNotices(text === null ? "failed" : { text });
  };
  return (
    <SettingsRow
      label="Third-party notices"
      hint="The open-source packages, fonts and icons Plenara includes, with their licenses."
      control={
        <Button
          type="button"
          size="sm"
          disabled={notices === "reading"}
          aria-expanded={typeof notices === "object"}
          aria-label={`${typeof notices === "object" ? "Hide" : "Show"} third-party notices`}
          onClick={() => void toggle()}
        >
          {typeof notices === "object" ? "Hide" : "Show"}
        </Button>
      }
    >
      {notices === "failed" && (
        <p role="alert" className="text-blocked">
          The notices could not be loaded.
        </p>
      )}
      {typeof notices === "object" && (
        <section
          aria-label="Third-party notices"
          // biome-ignore lint/a11y/noNoninteractiveTabindex: otherwise a long text can't be scrolled by keyboard.
          tabIndex={0}
          className="max-h-80 overflow-auto rounded-control bg-surface-2 p-3"
        >
          <pre className="font-mono text-label whitespace-pre-wrap">{notices.text}</pre>
        </section>
      )}
    </SettingsRow>
  );
}

async function readNotices(): Promise<string | null> {
  try {
    const response = await fetch("/third-party-notices.txt");
    // Check the type, because the server returns the page's HTML if the file is missing.
    const isText = response.headers.get("content-type")?.startsWith("text/plain");
    return response.ok && isText ? await response.text() : null;
  } catch {
    // A failed request becomes null, because a rejection would leave toggle in "reading" with its
    // button disabled.
    return null;
  }
}
