import { Button } from "../../kit/button.js";
import { useIsResuming } from "../../shell/cards/resume-card.js";
import { useIsCompleting } from "../../shell/completion/completing.js";

interface Banner {
  text: string;
  canResume?: boolean;
  canComplete?: boolean;
}

/** The messages above the terminal of a card whose agent isn't running, by the session's state. */
export const panelStatusBanners: Readonly<Record<string, Banner>> = {
  paused: {
    text: "Paused. Resume to go on.",
    canResume: true,
  },
  review: {
    text: "Awaiting review — complete to merge, or resume to keep working.",
    canComplete: true,
    canResume: true,
  },
  failed: { text: "Failed — the agent exited with an error. Resume to try again.", canResume: true },
  completed: { text: "Completed." },
  idle: { text: "Idle." },
};

interface StatusBannerProps {
  taskId: string;
  state: string;
  /** Replaces the usual message for this state. */
  note?: string | undefined;
  onResume: () => void;
  onComplete: () => void;
}

export function StatusBanner({ taskId, state, note, onResume, onComplete }: StatusBannerProps) {
  const isResuming = useIsResuming(taskId);
  const isCompleting = useIsCompleting(taskId);
  const banner = Object.hasOwn(panelStatusBanners, state) ? panelStatusBanners[state] : undefined;
  if (!banner) return null;
  const isBusy = isResuming || isCompleting;
  return (
    <div className="@container shrink-0 border-b border-hairline text-label text-muted">
      {/* Leaves room for the strip of notes and clips, which covers the top middle. In a wide panel, the text doesn't reach that far. */}
      <div className="flex flex-wrap items-center gap-2 px-3 pt-6.5 pb-1.5 @5xl:pt-1.5">
        <span className="mr-auto max-w-104 min-w-0 flex-1">{note ?? banner.text}</span>
        {banner.canComplete && (
          <Button type="button" variant="done" size="sm" disabled={isBusy} onClick={onComplete}>
            {isCompleting ? "Completing…" : "Complete"}
          </Button>
        )}
        {banner.canResume && (
          <Button
            type="button"
            variant={banner.canComplete ? "ghost" : "primary"}
            size="sm"
            disabled={isBusy}
            onClick={onResume}
          >
            {isResuming ? "Resuming..." : "Resume"}
          </Button>
        )}
      </div>
    </div>
  );
}
