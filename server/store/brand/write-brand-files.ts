import { homedir } from "node:os";
import { join } from "node:path";
import { noGuideText, renderBrandingYml } from "../../../common/brand/branding-yml.js";
import type { OrgBrand } from "../../../common/org-brand.js";
import { logFailure } from "../../lib/log.js";
import { getBrandDir } from "../paths.js";
import type { BrandFile, BrandFileKind, FetchBrandFile } from "./brand-files.js";
import { syncBrandAsset } from "./sync-brand-asset.js";
import { withdrawGuide, writeGuide } from "./write-guide.js";

export type WriteBackStatus =
  "written" | "unchanged" | "skipped-signed-out" | "skipped-no-guide" | "skipped-symlink";

/** The result of writing the brand guide on this machine. */
export interface WriteBack {
  status: WriteBackStatus;
  /** The guide's file. */
  path: string;
  /**
   * Where the user's own file was saved before this write replaced it. Missing if an earlier copy has the same text.
   */
  backup?: string;
  /** ISO time. */
  at: string;
}

export interface BrandToWrite {
  brand: Readonly<OrgBrand>;
  /** The id of the organization that the brand belongs to. Empty if it isn't known, for example after a sign-out. */
  orgId: string;
  fetchFile: FetchBrandFile;
}

/** Writes an organization's brand to the files in which the user's agents look for it. */
export async function writeBrandFiles(wanted: BrandToWrite): Promise<WriteBack> {
  const path = join(homedir(), ".claude", "branding.yml");
  const outcome = await write(path, wanted);
  return { ...outcome, path, at: new Date().toISOString() };
}

async function write(
  path: string,
  { brand, orgId, fetchFile }: BrandToWrite,
): Promise<Pick<WriteBack, "status" | "backup">> {
  if (!orgId) return { status: "skipped-signed-out" };
  const sync = async (kind: BrandFileKind, pathOf: (file: BrandFile | null) => string) => {
    const file = await fetchFile(kind).catch((error) => {
      // Continue without the file, because the guide is useful even without a logo.
      logFailure("brand", `the ${kind} stays as it is`, error);
      return null;
    });
    const target = join(getBrandDir(), pathOf(file));
    const { usable, changed } = await syncBrandAsset(target, file?.bytes ?? null, orgId);
    return { path: usable ? target : undefined, changed };
  };
  const none = { path: undefined, changed: false };
  const logo = brand.hasLogo ? await sync("logo", (file) => logoName(brand, file)) : none;
  const template = brand.hasEmailTemplate ? await sync("email-template", () => "email-template.html") : none;

  const guide = renderBrandingYml(brand, { logoPath: logo.path, emailTemplatePath: template.path });
  if (guide === null) {
    await withdrawGuide(path, noGuideText(brand));
    return { status: "skipped-no-guide" };
  }
  const outcome = await writeGuide(path, guide);
  // If the guide's text is the same but a file that it names has changed, report that something was written.
  return outcome.status === "unchanged" && (logo.changed || template.changed)
    ? { status: "written" }
    : outcome;
}

function logoName({ logoType }: Readonly<OrgBrand>, file: BrandFile | null): string {
  return /svg/i.test(`${logoType ?? ""} ${file?.type ?? ""}`) ? "logo.svg" : "logo.png";
}
