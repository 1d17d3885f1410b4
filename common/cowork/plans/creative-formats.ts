/** The sizes of a creative kit, in the order in which they are shown. */
export const CREATIVE_FORMATS = [
  {
    key: "medium-rectangle",
    label: "Medium Rectangle",
    iabSize: "300x250",
    width: 1080,
    height: 900,
    group: "display",
  },
  { key: "half-page", label: "Half Page", iabSize: "300x600", width: 720, height: 1440, group: "display" },
  {
    key: "social-square",
    label: "Social Square",
    iabSize: "1080x1080",
    width: 1080,
    height: 1080,
    group: "social",
  },
  {
    key: "social-story",
    label: "Social Story",
    iabSize: "1080x1920",
    width: 864,
    height: 1536,
    group: "social",
  },
  { key: "billboard", label: "Billboard (OOH)", iabSize: "1200x400", width: 1440, height: 480, group: "ooh" },
] as const;

export type CreativeFormat = (typeof CREATIVE_FORMATS)[number];
