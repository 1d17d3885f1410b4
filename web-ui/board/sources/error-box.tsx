/** Line breaks in the text stay. */
export function ErrorBox({ text }: { text: string }) {
  return (
    <p
      role="alert"
      className="rounded-control border border-blocked/40 bg-blocked/14 px-3 py-2 text-blocked-badge whitespace-pre-wrap wrap-anywhere"
    >
      {text}
    </p>
  );
}
