/** One published version. */
export interface ShowcasePublish {
  url: string;
  /** The client of a design, else the project. */
  projectSlug: string;
  projectName: string;
  cardId?: string;
  cardTitle?: string;
  version: number;
  publishedAt: string;
  author?: string;
  thumbnailUrl?: string;
  geoGrade?: string;
  geoScore?: number;
  type: "dna" | "site";
}

export async function appendShowcaseEntry(_entry: ShowcasePublish): Promise<void> {}
