import { isReadOnlySite, type ListedWordpressSite } from "../../common/records/wordpress-site.js";
import { TextWithSettingsPaths } from "../kit/text-with-settings-paths.js";

/**
 * Warns a user who sends an agent to a WordPress site that only allows reading. They can still do it, because some
 * sites are built over SSH alone.
 */
export function ReadOnlySiteNote({ site }: { site: ListedWordpressSite | undefined }) {
  if (!site || !isReadOnlySite(site)) return null;
  return (
    <p className="text-warn wrap-anywhere">
      <TextWithSettingsPaths>
        Agents may only read here. Choose "Full" in Settings → Connections → WordPress.
      </TextWithSettingsPaths>
    </p>
  );
}
