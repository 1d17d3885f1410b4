import { Section } from "../section.js";

interface TextListProps {
  texts: readonly string[];
  isNumbered?: boolean;
}

export function TextList({ texts, isNumbered = false }: TextListProps) {
  const List = isNumbered ? "ol" : "ul";
  return (
    <List className={`max-w-[80ch] ps-5 wrap-anywhere ${isNumbered ? "list-decimal" : "list-disc"}`}>
      {texts.map((text, at) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: an agent can write the same text twice, and nothing moves.
        <li key={at} className="py-0.5">
          {text}
        </li>
      ))}
    </List>
  );
}

interface ListSectionProps extends TextListProps {
  title: string;
}

/** Shows a list of texts with a heading. Renders nothing if there are no texts. */
export function ListSection({ title, ...list }: ListSectionProps) {
  return (
    list.texts.length > 0 && (
      <Section title={title}>
        <TextList {...list} />
      </Section>
    )
  );
}
