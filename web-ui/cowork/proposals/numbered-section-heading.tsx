/** The heading of a section in a long form. */
export function NumberedSectionHeading({ n, title }: { n: string; title: string }) {
  return (
    <header className="border-t border-hairline pt-5">
      <p className="text-label font-semibold tracking-wide text-muted uppercase">{n}</p>
      <h3 className="text-title">{title}</h3>
    </header>
  );
}
