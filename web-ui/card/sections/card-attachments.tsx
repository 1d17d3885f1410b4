/*
 * Shows a card's files as tiles or, if there are none and the card has an email, a button that
 * fetches the images from it. The file list comes from a query, and each tile gets an address from
 * `cardAssetUrl` that serves as link target and, for pictures, as thumbnail source. A finished
 * fetch invalidates that query, so new files replace the button without any state being kept here.
 */
import { Button } from "../../kit/button.js";
import { counted } from "../../kit/counted.js";
import { ExternalLink } from "../../kit/external-link.js";
import { Icon } from "../../kit/icon.js";
import { rpc } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { useAction } from "../../kit/use-action.js";
import type { CardAttachmentsProps } from "../card-props.js";

/**
 * Looks only at the end of the name, in upper or lower case: "Photo.JPG" matches, "a.png.zip" does
 * not. A `g` flag would break repeated calls, because `test` would then remember its last
 * position.
 */
const PICTURE = /\.(?:png|jpe?g|gif|webp)$/i;

export function isPicture(name: string): boolean {
  return PICTURE.test(name);
}

/** Returns the address of a card's file. */
export function cardAssetUrl(slug: string, cardId: string, name: string): string {
  // URLSearchParams encodes the values. The name "a&b.png" becomes `a%26b.png`, so its ampersand
  // cannot start another parameter.
  return `/api/card-asset?${new URLSearchParams({ slug, cardId, name })}`;
}

/** The files that belong to a card. */
export function CardAttachments({ slug, cardId, fromEmail }: CardAttachmentsProps) {
  const cache = rpc.useUtils();
  const { data: files } = rpc.board.cardAssets.useQuery({ slug, cardId });
  const fetchImages = useAction(rpc.inbox.attachImagesToCard, {
    failureText: "Couldn't fetch the images",
    // Finding no images also counts as success. The list then stays empty and the button remains.
    onDone: ({ images }) => {
      if (images > 0) showToast(`Pulled ${counted(images, "image")} from the email`, "success");
      else showToast("That email had no images", "info");
      return cache.board.cardAssets.invalidate({ slug, cardId });
    },
  });
  // Renders nothing until the files are loaded, so the fetch button does not flash up on a card
  // that has files.
  if (!files || (files.length === 0 && !fromEmail)) return null;
  const hasFiles = files.length > 0;
  return (
    <section aria-label="Attachments" className="flex flex-col items-start gap-1.5">
      <h3 className="digits text-label font-medium text-muted">
        {hasFiles ? `Attachments (${files.length})` : "Attachments"}
      </h3>
      {hasFiles ? (
        <ul className="flex flex-wrap gap-2">
          {files.map(({ filename }) => (
            <li key={filename}>
              <FileTile name={filename} url={cardAssetUrl(slug, cardId, filename)} />
            </li>
          ))}
        </ul>
      ) : (
        <Button
          type="button"
          variant="ghost"
          size="sm"
          disabled={fetchImages.isBusy}
          onClick={() => fetchImages.run({ slug, cardId })}
          className="-ml-2.5"
        >
          <Icon name="download" className="size-3" />
          {fetchImages.isBusy ? "Fetching…" : "Fetch images from email"}
        </Button>
      )}
    </section>
  );
}

/**
 * The image has an empty `alt` because the link around it already carries the file name as its
 * label.
 */
function FileTile({ name, url }: { name: string; url: string }) {
  return (
    <ExternalLink
      href={url}
      title={name}
      aria-label={name}
      className="flex size-16 items-center justify-center overflow-hidden rounded-control border border-hairline bg-surface-2 text-muted transition-colors hover:border-muted/50 hover:text-ink"
    >
      {isPicture(name) ? (
        <img src={url} alt="" loading="lazy" className="size-full object-cover" />
      ) : (
        <Icon name="file" />
      )}
    </ExternalLink>
  );
}
