import { type SettingsPlace, splitAtPlaces } from "../../common/settings-places.js";

type Opener = (place: SettingsPlace) => void;

/** Settings that are open go to the place themselves. */
const openers: Opener[] = [];

/** For whoever can show the settings: the last one does. Returns the function that ends it. */
export function onSettingsPlace(open: Opener): () => void {
  openers.push(open);
  return () => {
    openers.splice(openers.indexOf(open), 1);
  };
}

/** Shows a place in the settings. */
export const openSettingsPlace = (place: SettingsPlace): void => openers.at(-1)?.(place);

/** A sentence whose "Settings → Connections → Voxbury" leads there. */
export function TextWithPlaces({ children }: { children: string }) {
  return splitAtPlaces(children).map(({ text, place }, index) =>
    place ? (
      <button
        // biome-ignore lint/suspicious/noArrayIndexKey: the pieces of one text keep their order.
        key={index}
        type="button"
        onClick={() => openSettingsPlace(place)}
        className="rounded-control text-left font-medium underline underline-offset-2 hover:no-underline"
      >
        {text}
      </button>
    ) : (
      text
    ),
  );
}
