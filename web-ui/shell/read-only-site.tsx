import { isReadOnlySite, type ListedWordpressSite } from "../../common/records/wordpress-site.js";
import { TextWithPlaces } from "../kit/text-with-places.js";

/**
 * Warns a user who sends an agent to a WordPress site that only allows reading. They can still do it, because some
 * sites are built over SSH alone.
 */
export function ReadOnlySiteNote({ site }: { site: ListedWordpressSite | undefined }) {
  if (!site || !isReadOnlySite(site)) return null;
  return (
    <p className="text-warn wrap-anywhere">
      <TextWithPlaces>
        Agents may only read here. Choose "Full" in Settings → Connections → WordPress.
      </TextWithPlaces>
    </p>
  );
}
