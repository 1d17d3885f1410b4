import type { ReactNode } from "react";
import { Badge } from "../../kit/badge.js";
import { Button } from "../../kit/button.js";
import { CopyButton } from "../../kit/copy-button.js";
import { counted } from "../../kit/counted.js";
import { ExternalLink } from "../../kit/external-link.js";
import { Icon } from "../../kit/icon.js";
import { TextWithSettingsPaths } from "../../kit/text-with-settings-paths.js";
import { Notice, type NoticeProps } from "../../shell/cards/notice.js";
import type { PublishedDesign } from "../../shell/publish/publish-design.js";
import type { Publishing } from "./use-publish.js";

/** Shows the results of the last publishing, until the user closes them. */
export function PublishBanners({ publish: { news, dismiss } }: { publish: Publishing }) {
  const { error, needsRestart, showcase, dnaSyncAlert, siteAlert } = news;
  return (
    <>
      {error && (
        <Banner tone="blocked" onClose={() => dismiss("error")}>
          <Icon name="warning" className="mr-1.5 text-blocked" />
          <TextWithSettingsPaths>{` Publish failed: ${error}`}</TextWithSettingsPaths>
        </Banner>
      )}
      {needsRestart && (
        <Banner onClose={() => dismiss("needsRestart")}>
          <Strong>Server restart required.</Strong>
          {
            " The Publish Preview route was just added to the backend code and the running server doesn't know about it yet. Restart plenara at your next convenient stopping point, then this will work."
          }
        </Banner>
      )}
      {showcase?.showcaseUrl && !showcase.showcaseError && (
        <Banner tone="accent" onClose={() => dismiss("showcase")}>
          <ShowcaseLink url={showcase.showcaseUrl} published={showcase} />
        </Banner>
      )}
      {dnaSyncAlert && (
        <Banner onClose={() => dismiss("dnaSyncAlert")}>
          <Strong>Published, but not synced to the DNA repo.</Strong>
          {` ${dnaSyncAlert.title}. The design is live and the preview URL works, but its source was not pushed to the shared repo, so teammates can't pull it for revisions.`}
          <Line className="text-muted">{dnaSyncAlert.hint}</Line>
          <Line className="font-mono text-label">{dnaSyncAlert.detail}</Line>
        </Banner>
      )}
      {siteAlert && (
        <Banner onClose={() => dismiss("siteAlert")}>
          <Strong>Published, but something is missing.</Strong>
          {` ${siteAlert}`}
        </Banner>
      )}
      {showcase?.showcaseError && (
        <Banner onClose={() => dismiss("showcase")}>
          <Strong>Main publish OK, showcase sync failed.</Strong>
          {" The card's preview URL is live, but the cross-project showcase couldn't be updated: "}
          <span className="font-mono text-label">{showcase.showcaseError}</span>
          {showcase.showcaseHint && (
            <Line className="text-muted">
              <TextWithSettingsPaths>{showcase.showcaseHint}</TextWithSettingsPaths>
            </Line>
          )}
        </Banner>
      )}
      {showcase?.showcaseDisabled && !showcase.showcaseUrl && !showcase.showcaseError && (
        <Banner onClose={() => dismiss("showcase")}>
          <Strong>Published, but not listed in the gallery.</Strong>
          <TextWithSettingsPaths>{` ${showcase.showcaseDisabled}`}</TextWithSettingsPaths>
        </Banner>
      )}
    </>
  );
}

function ShowcaseLink({ url, published }: { url: string; published: PublishedDesign }) {
  const { syncEnabled, remoteFetchSucceeded, remoteEntries = 0 } = published;
  return (
    <>
      <span className="flex flex-wrap items-center gap-2">
        <Badge tone="accent">SHOWCASE</Badge>
        <ExternalLink href={url} className="min-w-0 truncate text-accent hover:underline">
          {url}
        </ExternalLink>
        <CopyButton text={url} label="Copy" size="sm" title="Copy showcase URL" />
      </span>
      {syncEnabled && remoteFetchSucceeded && remoteEntries > 0 && (
        <Line className="text-muted">
          {`Synced with ${counted(remoteEntries, "entry", "entries")} from other machines.`}
        </Line>
      )}
      {syncEnabled && !remoteFetchSucceeded && (
        <Line className="text-warn">
          Couldn't fetch remote history (first run, or network issue) — fell back to local-only. Next publish
          will re-attempt the merge.
        </Line>
      )}
    </>
  );
}

interface BannerProps {
  tone?: NoticeProps["tone"];
  onClose: () => void;
  children: ReactNode;
}

function Banner({ tone, onClose, children }: BannerProps) {
  return (
    <Notice
      tone={tone}
      actions={
        <Button type="button" variant="icon" aria-label="Dismiss" title="Dismiss" onClick={onClose}>
          <Icon name="close" />
        </Button>
      }
    >
      {children}
    </Notice>
  );
}

function Strong({ children }: { children: string }) {
  return <strong className="font-medium">{children}</strong>;
}

function Line({ className, children }: { className: string; children: ReactNode }) {
  return children ? <span className={`block ${className}`}>{children}</span> : null;
}
