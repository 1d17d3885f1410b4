/*
 * Lists one host name's DNS records, each with a button that gets only the value as its text, not
 * the whole line. The key joins type, name and value, so two records that differ only in their
 * value still get different keys.
 */
import { CopyButton } from "../../../kit/copy-button.js";
import type { DnsRecord } from "../rules/run-rules.js";

/** Lists the DNS records that the user has to add at the domain's provider. */
export function DnsRecords({ hostname, records }: { hostname: string; records: readonly DnsRecord[] }) {
  return (
    <section aria-label={hostname}>
      <p className="wrap-anywhere">{hostname}: add these DNS records</p>
      <ul>
        {records.map(({ type, name, value }) => (
          <li key={`${type} ${name} ${value}`} className="flex items-center gap-2">
            <code className="min-w-0 font-mono text-label wrap-anywhere">
              {type} {name} → {value}
            </code>
            <CopyButton text={value} label="Copy" size="sm" title={`Copy ${value}`} />
          </li>
        ))}
      </ul>
    </section>
  );
}
