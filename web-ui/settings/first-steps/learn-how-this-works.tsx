/*
 * Offers the tours as a row of tiles and shows the chosen one in their place, with a button that
 * leads back. The tours array supplies both views: a tile shows the icon, label and blurb, and the
 * detail shows the label and the Body. To add a tour, add a record here and its component in
 * tours.tsx.
 */
import { useState } from "react";
import { Button } from "../../kit/button.js";
import { Icon, type IconName } from "../../kit/icon.js";
import { ListWithDetail } from "../../kit/list-with-detail.js";
import { BoardTour, CoworkTour, FocusTour } from "./tours.js";

/**
 * One record per tour, with the text for its tile and the component for its content.
 */
interface Tour {
  /**
   * Must be unique, because React tells the tiles apart by it.
   */
  key: string;
  label: string;
  icon: IconName;
  blurb: string;
  /**
   * The component itself, not a rendered element, so a tour's content is created only when the
   * user opens it.
   */
  Body: () => React.ReactNode;
}

const tours: readonly Tour[] = [
  {
    key: "board",
    label: "The board",
    icon: "layers",
    blurb: "How tasks move from an idea to a merged, reviewed change.",
    Body: BoardTour,
  },
  {
    key: "cowork",
    label: "Cowork",
    icon: "sparkles",
    blurb: "Quick AI workflows for one-off work that isn't a tracked task.",
    Body: CoworkTour,
  },
  {
    key: "focus",
    label: "Focus",
    icon: "swap",
    blurb: "Live AI sessions with full terminal control, tracked time, and an optional board card.",
    Body: FocusTour,
  },
];

/** Short tours that explain each way of working. */
export function LearnHowThisWorks() {
  // Null means that no tour is open. The state holds the whole record and not just its Body,
  // because React would call a function passed to the setter instead of storing it.
  const [shown, show] = useState<Tour | null>(null);
  return (
    <section aria-label="Learn how this works">
      <h4 className="text-title">Learn how this works</h4>
      <ListWithDetail
        className="mt-3 grid gap-3 sm:grid-cols-3"
        detail={
          shown && (
            <>
              <Button
                type="button"
                variant="ghost"
                size="sm"
                className="my-2 -ml-2.5"
                data-way-back
                onClick={() => show(null)}
              >
                <Icon name="chevron-left" className="size-3" /> Back
              </Button>
              <div className="flex flex-col gap-4 rounded-card border border-hairline p-5">
                <h5 className="text-title">{shown.label}</h5>
                <shown.Body />
              </div>
            </>
          )
        }
      >
        {tours.map((tour) => (
          <button
            key={tour.key}
            type="button"
            onClick={() => show(tour)}
            className="flex flex-col gap-1.5 rounded-card border border-hairline p-4 text-left transition-colors hover:border-hairline-strong hover:bg-surface-2"
          >
            <span className="flex items-center gap-2 font-medium">
              <Icon name={tour.icon} className="size-4 text-accent" />
              {tour.label}
              <Icon name="arrow-right" className="ml-auto size-3.5 text-muted" />
            </span>
            <span className="text-muted">{tour.blurb}</span>
          </button>
        ))}
      </ListWithDetail>
    </section>
  );
}
