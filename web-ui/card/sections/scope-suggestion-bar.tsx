/*
 * Draws one line about a card's scope: a badge, then either the reason for a flag or a suggestion
 * with its two buttons. A flag takes precedence, so the suggestion stays hidden while there is
 * one. It holds no state, and its callbacks leave saving to the parent, which passes progress and
 * errors back through `linking` and `error`.
 */
import { Button } from "../../kit/button.js";
import { ScopeBadge, scopeSuggestionText } from "../../shell/scope-badge.js";
import { type CardScope, cardScopeEntry, suggestedTitles } from "./card-scope-entry.js";

export interface ScopeSuggestionBarProps {
  scope: CardScope;
  /** Whether a link or a dismissal is being saved. */
  linking: boolean;
  error: string | null;
  onLink: () => void;
  onDismiss: () => void;
  onOpenScope: () => void;
}

export function ScopeSuggestionBar(props: ScopeSuggestionBarProps) {
  const { scope, linking, error, onLink, onDismiss, onOpenScope } = props;
  const entry = cardScopeEntry(scope);
  const titles = suggestedTitles(scope);
  // A linked card can have a suggestion too and then shows both. The bar disappears only if there
  // is neither a badge nor a suggested title, and in that case an `error` is not shown either.
  if (!entry && titles.length === 0) return null;
  // `titles` may be empty here if there is only a badge. The text is then not rendered.
  const suggestion = scopeSuggestionText(titles);
  return (
    <div className="flex min-h-9 shrink-0 flex-wrap items-center gap-x-2 gap-y-1 px-4 pb-1.5">
      <ScopeBadge entry={entry} />
      {scope.flag ? (
        <>
          <span title={scope.flag.reason} className="min-w-0 truncate text-muted">
            {scope.flag.reason}
          </span>
          <Button type="button" size="sm" onClick={onOpenScope}>
            Resolve in Out of Scope
          </Button>
        </>
      ) : (
        titles.length > 0 && (
          <>
            <span title={suggestion} className="min-w-0 truncate text-muted">
              {suggestion}
            </span>
            <span className="flex shrink-0 gap-2">
              <Button type="button" size="sm" disabled={linking} onClick={onLink}>
                Link
              </Button>
              <Button type="button" variant="ghost" size="sm" disabled={linking} onClick={onDismiss}>
                Not this item
              </Button>
            </span>
          </>
        )
      )}
      {error && (
        <span role="alert" title={error} className="min-w-0 truncate text-blocked">
          {error}
        </span>
      )}
    </div>
  );
}
