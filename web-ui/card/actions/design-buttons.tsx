import { Button } from "../../kit/button.js";
import { Icon } from "../../kit/icon.js";
import { useFeatureGate } from "../../shell/feature-gate.js";
import { CardPublishDialog } from "../../shell/publish/card-publish-dialog.js";
import { openStudioDesign } from "../../shell/window-events.js";
import type { OpenDesign } from "../card-props.js";
import type { OpenCard } from "../use-open-card.js";
import type { Publishing } from "./use-publish.js";

interface DesignButtonsProps {
  open: OpenCard;
  design: OpenDesign;
  publish: Publishing;
}

export function DesignButtons({ open: { card }, design, publish }: DesignButtonsProps) {
  const gate = useFeatureGate("designPublishing");
  const { previewUrl, previewVersion } = card ?? {};
  return (
    <>
      {design.choices.map(({ designId, label }) => (
        <Button
          key={designId}
          type="button"
          size="sm"
          onClick={() => {
            design.clearChoices();
            openStudioDesign(designId);
          }}
        >
          {`Open ${label || designId} in Studio`}
        </Button>
      ))}
      <Button
        type="button"
        variant="ghost"
        size="sm"
        title={
          previewUrl
            ? `Publish a new version (current: v${previewVersion ?? "?"})`
            : "Publish the current worktree contents to Cloudflare Pages"
        }
        obstacle={gate.on ? null : gate.reason}
        disabled={publish.isPublishing || (!gate.on && !gate.reason)}
        onClick={publish.openDialog}
      >
        {!publish.isPublishing && <Icon name="send" className="size-3" />}
        {publish.isPublishing ? "Publishing…" : previewUrl ? " Republish" : " Publish Preview"}
      </Button>
      {card && <CardPublishDialog card={card} publish={publish} />}
    </>
  );
}
