import type { ComponentType } from "react";
import { ActivityBar } from "../kit/activity-bar.js";
import { DialogHost } from "../kit/dialog-host.js";
import { ToastHost } from "../kit/toast-host.js";

/** A file in `sections/`. It exports its title and, by default, the component to show. */
interface Section {
  title: string;
  default: ComponentType;
}

const sections = Object.entries(import.meta.glob<Section>("./sections/*.tsx", { eager: true })).map(
  ([path, section]) => ({ ...section, id: path.replace(/^.*\/|\.tsx$/g, ""), Body: section.default }),
);

/** Shows every control in every state. `only` is the file name of a single section to show; null shows all. */
export function KitPage({ only }: { only: string | null }) {
  return (
    <main className="mx-auto flex max-w-5xl flex-col gap-12 px-8 py-10">
      <h1 className="text-display">Kit</h1>
      {sections
        .filter(({ id }) => !only || id === only)
        .map(({ id, title, Body }) => (
          <section key={id} id={id} className="flex flex-col gap-4">
            <h2 className="border-b border-hairline pb-2 text-title">{title}</h2>
            <Body />
          </section>
        ))}
      <DialogHost />
      <ToastHost />
      <ActivityBar />
    </main>
  );
}
