/*
 * Shows one row about a design's export, with either a publish button or the controls for
 * deploying it. `published` decides which: while it is null the user can only publish, and once it
 * is set the preview's link and `DeployControls` take the button's place. The component keeps no
 * state, so each click goes to the caller, whose new props move the row on.
 */
import { Button } from "../../kit/button.js";
import { counted } from "../../kit/counted.js";
import { ExternalLink } from "../../kit/external-link.js";
import { IconButton } from "../../kit/icon-button.js";
import { DeployControls } from "./deploy-controls.js";
import { withoutScheme } from "./deploy-status.js";
import type { StudioExport } from "./protocol.js";
import type { PostToEditor } from "./use-editor.js";
import type { PublishedDesign } from "./use-studio-export.js";

interface ExportBarProps {
  /** The newest export. Null if there is only a published one from an earlier visit or another window. */
  exported: StudioExport | null;
  /**
   * Must be set whenever `exported` is null, because the text on the left then takes its version
   * from here. Its `designId` is the key of `DeployControls`, so another design gets fresh
   * controls and inherits no state from the previous one.
   */
  published: PublishedDesign | null;
  /**
   * Disables the publish button, so a second click can't start another publish meanwhile.
   */
  isPublishing: boolean;
  onPublish: () => void;
  onDismiss: () => void;
  /**
   * Passed on to `DeployControls` unchanged, as are `post` and `setFailure`.
   */
  starts: number;
  post: PostToEditor;
  setFailure: (sentence: string | null) => void;
}

/** Lets the user publish a design's newest export, and then deploy it to the client's site. */
export function ExportBar(props: ExportBarProps) {
  const { exported, published, isPublishing, onPublish, onDismiss } = props;
  return (
    <section
      aria-label="Export"
      className="flex shrink-0 items-start gap-2 border-b border-hairline bg-surface-1 py-1.5 pr-2 pl-3"
    >
      <div className="flex min-h-8 min-w-0 flex-1 flex-wrap items-center gap-x-4 gap-y-2">
        <p title={exported?.dir} className="min-w-0 truncate">
          {exported
            ? `Exported ${exported.name} · ${counted(exported.regions, "region")}`
            : `Published v${published?.version}`}
        </p>
        {published ? (
          <>
            <ExternalLink href={published.url} className="min-w-0 truncate text-accent hover:underline">
              {withoutScheme(published.url)}
            </ExternalLink>
            <DeployControls
              key={published.designId}
              published={published}
              starts={props.starts}
              post={props.post}
              setFailure={props.setFailure}
            />
          </>
        ) : (
          <Button type="button" variant="primary" size="sm" disabled={isPublishing} onClick={onPublish}>
            {isPublishing ? "Publishing…" : "Publish preview"}
          </Button>
        )}
      </div>
      <IconButton label="Dismiss" size="sm" className="my-0.75" onClick={onDismiss}>
        ×
      </IconButton>
    </section>
  );
}
