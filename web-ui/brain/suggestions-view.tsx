import { NotYet } from "../shell/not-yet.js";

/** What the weekly job suggests. */
export function SuggestionsView() {
  return <NotYet name="Suggestions" />;
}
