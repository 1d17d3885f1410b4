/*
 * Collects dead addresses for a project and starts the server work that looks for new destinations
 * for them. Typing, the switch and chosen files all change one draft, and the line count, the hint
 * and the button's state are worked out from it on each render. A start sends the lines together
 * with the map's files and the trimmed site address. The caller hears of it through `onStarted`,
 * and only if the start succeeded.
 */
import { MAX_DEAD_URLS } from "../../../common/cowork/redirects.js";
import { parseUrlList } from "../../../common/lists/urls.js";
import { Button } from "../../kit/button.js";
import { Field } from "../../kit/field.js";
import { FileChoice } from "../../kit/file-choice.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../kit/forms/use-draft.js";
import { Textarea } from "../../kit/input.js";
import { longCall, server } from "../../kit/rpc.js";
import { Switch } from "../../kit/switch.js";
import { showToast } from "../../kit/toast-store.js";
import { runOnceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import { readTextFiles } from "../read-text-files.js";
import { startWork } from "../start-work.js";
import { appendLines, countNumericOnly, deadUrlDrafts, NO_DEAD_URLS, urlLines } from "./dead-urls.js";
import { type MapFile, withLongestFirst } from "./redirect-map.js";

/**
 * Names the start for both `runOnceAtATime` and `useIsUnderWay`. The two have to use the same
 * text, or the button would not notice a start that is under way.
 */
const START = "dead URLs";
const ARCHIVE = "web.archive.org";

interface DeadUrlMatcherProps {
  files: readonly MapFile[];
  siteUrl: string;
  projectId: string | null;
  onStarted: () => void;
}

/** Finds new destinations for addresses that no longer exist. */
export function DeadUrlMatcher({ files, siteUrl, projectId, onStarted }: DeadUrlMatcherProps) {
  // Without a project the draft is kept under the empty id, which is where `moveDeadUrlsTo` looks
  // for addresses to move once a project is chosen.
  const draft = useDraft(deadUrlDrafts, projectId ?? "", NO_DEAD_URLS);
  const { urls: text, useArchive } = draft.value;
  const isStarting = useIsUnderWay(START);
  const deadUrls = urlLines(text);
  const site = siteUrl.trim();
  // Exactly the limit is still allowed. One line more disables the button and shows the advice to
  // split the list.
  const isTooLong = deadUrls.length > MAX_DEAD_URLS;
  // Only changes the switch's hint. Of the three lines in the placeholder just "/p/1234" counts,
  // because the other two contain words, so the result would be 1.
  const numeric = countNumericOnly(deadUrls);
  const add = async (chosen: File[]) => {
    // Picks the entry before the files are read, so the lines go to the project for which they
    // were chosen.
    const entry = deadUrlDrafts.entryOf(projectId ?? "");
    for (const file of await readTextFiles(chosen)) {
      const { urls } = parseUrlList(file.text);
      // Takes the typed text from the entry in each pass, not from `text`, which is as old as the
      // render. With "/a" typed and two files that hold "/b" and "/c", the second pass has to
      // start from "/a" and "/b", or it would drop "/b".
      entry.change({ urls: appendLines(entry.edits.typed.urls ?? "", urls) });
      if (urls.length === 0) showToast(`No URLs in ${file.name}`, "error");
    }
  };
  // Checks no input itself. The button is disabled without dead URLs, redirect files or a site
  // address, with too many lines, and during a start.
  const start = () =>
    runOnceAtATime(START, async () => {
      const isStarted = await startWork({
        form: draft,
        begin: () =>
          server.seo.buildMap.mutate({ deadUrls, ...withLongestFirst(files), site, useArchive }, longCall),
        startedText: "Matching dead URLs. It is under Recent work.",
        failureText: "Couldn't build the map",
      });
      if (isStarted) onStarted();
    });
  return (
    <section
      aria-labelledby="dead-urls"
      className="flex flex-col gap-4 rounded-card border border-hairline p-4"
    >
      <div>
        <h3 id="dead-urls" className="font-semibold">
          Find redirects for dead URLs
        </h3>
        <p className="max-w-[80ch] text-muted">
          Paste the URLs that 404 — from Search Console's Pages report, a crawl, or the server log. Each one
          is matched against your current rules and the live sitemap, and anything that cannot be matched
          confidently goes to review instead of being guessed.
        </p>
      </div>
      <Field label="Dead URLs, one per line">
        <Textarea
          rows={5}
          className="font-mono"
          spellCheck={false}
          placeholder={"/p/1234\n/p/old-product-name/5678\n/c/discontinued-category"}
          value={text}
          onChange={({ target }) => draft.change({ urls: target.value })}
        />
      </Field>
      <Switch
        checked={useArchive}
        onChange={(isOn) => draft.change({ useArchive: isOn })}
        label={`Look up old page names on ${ARCHIVE}`}
        hint={
          numeric > 0
            ? `${numeric} of these are just a number, so there is nothing to match on. The archive still has their old names. Adds a few minutes.`
            : "Only helps URLs that are just a number, and none of these are. Adds a few minutes."
        }
      />
      <div className="flex flex-wrap items-center gap-3">
        <FileChoice label="Add from a file" accept=".txt,.csv" onFiles={(chosen) => void add(chosen)} />
        <Button
          type="button"
          size="sm"
          variant="primary"
          disabled={isStarting || deadUrls.length === 0 || isTooLong || files.length === 0 || !site}
          onClick={() => void start()}
        >
          {isStarting ? "Starting…" : "Find destinations"}
        </Button>
        {!isStarting && <UnsavedMark draft={draft} />}
        {deadUrls.length > 0 && <span className="text-label text-muted">{deadUrls.length} URLs</span>}
        {isTooLong && (
          <span className="text-label text-warn">
            That is over the limit of {MAX_DEAD_URLS.toLocaleString("en")}, so split this into batches.
          </span>
        )}
        {!site && <span className="text-label text-warn">Needs the site URL above.</span>}
      </div>
    </section>
  );
}
