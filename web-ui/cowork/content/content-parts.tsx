import type { ReactNode } from "react";
import { ExternalLink } from "../../kit/external-link.js";

/** Links only to web addresses, because an agent may have put anything into its result. */
export function SafeLink({ url, children }: { url: string; children: ReactNode }) {
  if (!/^https?:\/\//i.test(url.trim())) return children;
  return (
    <ExternalLink href={url.trim()} className="sentence-link wrap-anywhere">
      {children}
    </ExternalLink>
  );
}

/** Lines whose order never changes. Their position is their key, because two lines may have the same text. */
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
