import type { ReactNode } from "react";
import { ExternalLink } from "../../kit/external-link.js";

/** A link only where the address is one of the web: results hold whatever an agent has found. */
export function SafeLink({ url, children }: { url: string; children: ReactNode }) {
  if (!/^https?:\/\//i.test(url.trim())) return children;
  return (
    <ExternalLink href={url.trim()} className="sentence-link wrap-anywhere">
      {children}
    </ExternalLink>
  );
}

/** Lines that never move, so that the same text may stand there twice. */
export function Lines({ texts, className }: { texts: readonly string[]; className?: string }) {
  return texts.map((text, at) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: see above.
    <p key={at} className={className}>
      {text}
    </p>
  ));
}

export function Bullets({ texts }: { texts: readonly string[] }) {
  return (
    texts.length > 0 && (
      <ul className="list-disc ps-5 text-muted">
        {texts.map((text, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: as above.
          <li key={at}>{text}</li>
        ))}
      </ul>
    )
  );
}
