import { skipToken, useQuery } from "@tanstack/react-query";
import { useEffect, useState } from "react";
import type { Release } from "../../../../common/release-notes.js";
import { isDesktopApp } from "../../../kit/desktop-app.js";
import { useChangelogReleases } from "../../../settings/about/changelog.js";
import { WhatsNewDialog } from "../screens.js";
import { LAST_SEEN_KEY, unseenReleases } from "./news.js";

/** Shows the release notes once after an update of the desktop app. */
export function WhatsNewCheck() {
  const isDesktop = isDesktopApp();
  const running = useQuery({
    queryKey: ["api/health"],
    queryFn: isDesktop ? readRunningVersion : skipToken,
    staleTime: Number.POSITIVE_INFINITY,
  }).data;
  const releases = useChangelogReleases(isDesktop);
  const [news, setNews] = useState<readonly Release[]>([]);

  useEffect(() => {
    if (!running || !releases?.length) return;
    try {
      const unseen = unseenReleases(releases, localStorage.getItem(LAST_SEEN_KEY), running);
      if (unseen.length > 0) setNews(unseen);
      else localStorage.setItem(LAST_SEEN_KEY, running);
    } catch {
      // Without storage, the same notes would show at every start, so show none.
    }
  }, [running, releases]);

  if (!running || news.length === 0) return null;
  const close = () => {
    setNews([]);
    try {
      localStorage.setItem(LAST_SEEN_KEY, running);
    } catch {
      // The notes will show again at the next start.
    }
  };
  return <WhatsNewDialog releases={news} current={running} onClose={close} />;
}

/** Null if it can't be read. */
async function readRunningVersion(): Promise<string | null> {
  try {
    const response = await fetch("/api/health");
    const { version }: { version?: unknown } = response.ok ? await response.json() : {};
    return version ? String(version) : null;
  } catch {
    return null;
  }
}
