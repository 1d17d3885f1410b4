/*
 * Displays a generated file by its extension: images and videos are embedded, and a "glb" gets a
 * download link.
 */
import { ExternalLink } from "../../kit/external-link.js";

interface GeneratedAssetProps {
  url: string;
  /** The file's extension, such as "png". */
  ending: string | undefined;
}

export function GeneratedAsset({ url, ending }: GeneratedAssetProps) {
  // The comparisons are exact, so "PNG" or "jpeg" isn't embedded. An unknown or absent ending
  // still gets the link at the bottom.
  return (
    <div className="flex flex-col items-start gap-3">
      {(ending === "jpg" || ending === "png") && (
        <img src={url} alt="Generated asset" className="w-full rounded-control" />
      )}
      {ending === "mp4" && (
        // biome-ignore lint/a11y/useMediaCaption: nobody speaks in it.
        <video src={url} controls className="w-full rounded-control" />
      )}
      {ending === "glb" && (
        <a href={url} download className="sentence-link">
          Download asset
        </a>
      )}
      <ExternalLink href={url} className="sentence-link">
        Open asset
      </ExternalLink>
    </div>
  );
}
