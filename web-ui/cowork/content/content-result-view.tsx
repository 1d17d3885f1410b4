/*
 * Renders the stored output of a finished or failed item as a readable page, with links and export
 * buttons at the end. The output is untyped, so each part is read through helpers such as textOf,
 * recordOf and listOf, and the parts that are found decide which sections appear, rather than the
 * item's type. Audits are the exception: they have no body, so their text is put together here for
 * copying and export. A failed ads plan can also be started again from the answers given before.
 */
import { useMemo, useState } from "react";
import { textOf } from "../../../common/json.js";
import { base64OfText } from "../../kit/base64.js";
import { Button } from "../../kit/button.js";
import { CopyButton } from "../../kit/copy-button.js";
import { downloadBase64File } from "../../kit/download.js";
import { FilePreview } from "../../kit/file-preview.js";
import { Spinner } from "../../kit/loading.js";
import { MarkdownBlock } from "../../kit/markdown-block.js";
import { longCall, rpc } from "../../kit/rpc.js";
import { TextWithSettingsPaths } from "../../kit/text-with-settings-paths.js";
import { useAction } from "../../kit/use-action.js";
import type { CoworkItem } from "../../shell/cowork/cowork-items.js";
import { dayText } from "../../shell/dates.js";
import { auditText, readAudit } from "../ads/audit-text.js";
import { ConversionAuditForm } from "../ads/conversion-audit-form.js";
import type { ItemViewProps } from "../item-views.js";
import { type Asked, readAsked } from "../jobs/asked.js";
import { GoogleDocButton, useGoogleDocExport, WordButton } from "../results/export-buttons.js";
import { exportsOf } from "../results/item-result.js";
import { Section } from "../section.js";
import { SessionHeader } from "../session/session-header.js";
import { Lines, SafeLink } from "./content-parts.js";
import {
  isCurrentFormat,
  listOf,
  normaliseFinding,
  platformLabel,
  postWhen,
  recordOf,
  recordsOf,
  textsOf,
} from "./output-fields.js";
import { BudgetSplitSection, ConversionActionsSection, EmailVolumeSection } from "./plan-sections.js";
import { EditingPassesSection, ResearchSection } from "./research-sections.js";

type Output = Record<string, unknown>;

/** Shows a text or an audit that an agent has made, even if it came from an old version of its chip. */
export function ContentResultView({ item, onClose }: Pick<ItemViewProps, "item" | "onClose">) {
  // The earlier answers, once they are read. The form is open exactly while this is set.
  const [asked, ask] = useState<Asked | null>(null);
  // The form opens only after the answers have been read, so that it can start with them filled
  // in.
  const tryAgain = async () => ask(await readAsked(item));
  return (
    <div className="flex min-h-0 min-w-0 flex-1 flex-col">
      <SessionHeader title={item.title} onClose={onClose} />
      <section
        aria-label="Result"
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it.
        tabIndex={0}
        className="focus-inset min-h-0 flex-1 overflow-y-auto"
      >
        <article className="mx-auto flex w-full max-w-[56rem] flex-col gap-6 p-6 wrap-anywhere">
          <ContentResult item={item} />
          {item.type === "ads-plan" && item.status === "failed" && (
            <Button type="button" className="self-start" onClick={() => void tryAgain()}>
              Try again
            </Button>
          )}
        </article>
      </section>
      {asked && <ConversionAuditForm asked={asked} onBack={() => ask(null)} onClose={() => ask(null)} />}
    </div>
  );
}

function ContentResult({ item }: { item: CoworkItem }) {
  const { createdAt, status, error } = item;
  // Returns before the output is read, so a working item shows no partial result.
  if (status === "working") {
    return (
      <p role="status" className="flex items-center gap-2 text-muted">
        <Spinner />
        Still working. This takes a few minutes. You can close this window.
      </p>
    );
  }
  const output = recordOf(item.output);
  const [subject, preheader] = [textOf(output.subject), textOf(output.preheader)];
  // The first text that isn't empty wins. If `body` is empty and `summary` is "Three ads", the
  // summary becomes the main text.
  const main = textOf(output.body) || textOf(output.summary) || textOf(output.description);
  // A finding that can't be normalised is left out, because flatMap adds nothing for an empty
  // array.
  const findings = listOf(output.findings).flatMap((finding) => normaliseFinding(finding) ?? []);
  const posts = recordsOf(output.posts);
  const warnings = textsOf(recordOf(output.schedule).warnings);
  // The error of a failed item stands above its output and doesn't replace it, so whatever was
  // made before the failure can still be read. The note about an earlier version is left out for
  // failed items, whose output may simply be incomplete.
  return (
    <>
      <header className="flex flex-col gap-1">
        <p className="text-muted">{dayText(createdAt)}</p>
        {status !== "failed" && !isCurrentFormat(output) && (
          <p className="text-muted">
            Made with an earlier version of this chip. Start the chip again to make a new one.
          </p>
        )}
      </header>
      {status === "failed" && error && (
        <p className="text-blocked">
          <TextWithSettingsPaths>{error}</TextWithSettingsPaths>
        </p>
      )}
      {subject && (
        <div>
          <p className="text-title">{subject}</p>
          {preheader && <p className="text-muted">{preheader}</p>}
        </div>
      )}
      {main && <MarkdownBlock text={main} />}
      <BudgetSplitSection output={output} />
      <ConversionActionsSection output={output} />
      <EmailVolumeSection output={output} />
      <Previews html={textOf(output.html)} text={textOf(output.text)} />
      {warnings.length > 0 && (
        <Section title="Schedule warnings">
          <Lines texts={warnings} className="text-warn" />
        </Section>
      )}
      {posts.length > 0 && <Posts posts={posts} />}
      {findings.length > 0 && (
        <Section title="Findings">
          {findings.map(({ text, concerns }, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: findings never move.
            <div key={at}>
              <p>{text}</p>
              {concerns.length > 0 && <p className="text-muted">Concerns: {concerns.join(", ")}</p>}
            </div>
          ))}
        </Section>
      )}
      <ResearchSection research={output.research} />
      <EditingPassesSection passes={output.passes} />
      <Sources sources={output.sources} />
      <ResultLinks item={item} output={output} />
    </>
  );
}

function Previews({ html, text }: { html: string; text: string }) {
  // Hooks must run on every render, so both files are built even for empty text, and the
  // conditions below decide what is shown. Memoising keeps the same file object until its text
  // changes, which spares encoding it again.
  const page = useMemo(() => ({ contentType: "text/html", base64: base64OfText(html) }), [html]);
  const plain = useMemo(() => ({ contentType: "text/plain", base64: base64OfText(text) }), [text]);
  return (
    <>
      {html && <FilePreview file={page} />}
      {text && (
        <Section title="Plain text">
          <FilePreview file={plain} />
        </Section>
      )}
    </>
  );
}

function Posts({ posts }: { posts: readonly Output[] }) {
  // The heading joins only the parts that exist, so a post without a time has no dangling
  // separator.
  return (
    <Section title="Posts">
      {posts.map((post, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: posts never move.
        <section key={at} className="rounded-card border border-hairline p-4">
          <h4 className="font-medium">
            {[platformLabel(textOf(post.channel)), postWhen(post)].filter(Boolean).join(" · ")}
          </h4>
          <p className="max-w-[70ch] whitespace-pre-wrap">{textOf(post.text)}</p>
        </section>
      ))}
    </Section>
  );
}

function Sources({ sources }: { sources: unknown }) {
  // A source needs a url but not a title. Without a title, the url itself is the link's text.
  const pages = recordsOf(sources).filter(({ url }) => textOf(url) !== "");
  if (pages.length === 0) return null;
  return (
    <Section title="Sources">
      {pages.map(({ url, title }, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: sources never move.
        <p key={at}>
          <SafeLink url={textOf(url)}>{textOf(title) || textOf(url)}</SafeLink>
        </p>
      ))}
    </Section>
  );
}

/** Links to where the result is published, and buttons to export it. */
function ResultLinks({ item, output }: { item: CoworkItem; output: Output }) {
  // Each entry is a label and a url, and the filter removes those with an empty url. The output's
  // own published url comes before the one in the item's links. SafeLink shows just the label if
  // the url isn't a web address.
  const links = [
    ["Published page", textOf(output.publishedUrl) || textOf(recordOf(item.links).publishedUrl)],
    ["Client portal", textOf(output.portalUrl)],
    ["Google Doc", exportsOf(item).find(({ kind }) => kind === "gdoc")?.ref ?? ""],
  ].filter(([, url]) => url);
  // Must stay above the early return below, because React needs the same hooks on every render.
  const build = useAction(rpc.coworker.pastResultDocx, {
    trpc: longCall,
    failureText: "Couldn't build the document",
    // The document arrives as base64 in the answer, so the download starts without a second
    // request.
    onDone: ({ base64, mime, filename }) => downloadBase64File(base64, mime, filename),
  });
  // A body of nothing but spaces counts as missing and gets no download button.
  const hasBody = textOf(output.body).trim() !== "";
  // An ads plan with a body is exported like any other text. One in an older format gets no audit
  // buttons, because its fields may not be the ones that readAudit expects.
  const isAudit = item.type === "ads-plan" && !hasBody && isCurrentFormat(output);
  // Avoids an empty row, which would still take up a gap on the page.
  if (links.length === 0 && !hasBody && !isAudit) return null;
  return (
    <div className="flex flex-wrap items-center gap-4">
      {links.map(([label = "", url = ""]) => (
        <SafeLink key={label} url={url}>
          {label}
        </SafeLink>
      ))}
      {hasBody && (
        <Button type="button" disabled={build.isBusy} onClick={() => build.run({ id: item.id })}>
          {build.isBusy ? "Preparing..." : "Download .docx"}
        </Button>
      )}
      {isAudit && <AuditButtons item={item} output={output} />}
    </div>
  );
}

/**
 * The separator belongs to the suffix, so cutting it from "Shop · Conversion audit" leaves "Shop"
 * without a trailing space or dot.
 */
const AUDIT_TITLE = " · Conversion audit";

/** Buttons to copy and export an audit. Its text is created here, because an audit stores none. */
function AuditButtons({ item, output }: { item: CoworkItem; output: Output }) {
  // `input` is what the item was started with, and serves only to find the account's id.
  const { id, title, input } = item;
  // If the user has renamed the item, use the account's id, because the title no longer names the account.
  const account = title.endsWith(AUDIT_TITLE)
    ? title.slice(0, -AUDIT_TITLE.length)
    : textOf(recordOf(input).accountId);
  // Copy, Google Doc and Word all use this one draft, so they can't differ in their text. Copying
  // takes the body without the title.
  const draft = { title: `Conversion audit · ${account}`, body: auditText(account, readAudit(output)) };
  // Once the export has a url, the button for it disappears, so the same audit isn't exported
  // twice from here. A failure is shown beside the buttons, and the other ways to export stay
  // usable.
  const doc = useGoogleDocExport(id, draft);
  return (
    <>
      <CopyButton text={draft.body} />
      {!doc.url && <GoogleDocButton doc={doc} />}
      <WordButton itemId={id} draft={draft} />
      {doc.failure && <p className="text-muted">{doc.failure}</p>}
    </>
  );
}
