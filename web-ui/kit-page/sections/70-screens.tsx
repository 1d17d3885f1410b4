import { useState } from "react";
import { Tabs } from "../../kit/tabs.js";
import { onDemand, Waiting } from "../../shell/on-demand.js";

export const title = "Screens on demand";

const tabs = [
  { key: "there", label: "A screen" },
  { key: "slow", label: "A slow one" },
  { key: "missing", label: "Its file is missing" },
  { key: "broken", label: "It fails while drawing" },
];

let attempts = 0;

const screens = {
  there: onDemand(async () => () => <p className="p-6">Here it is.</p>),
  slow: onDemand(() => new Promise<never>(() => {}), <Waiting text="Loading…" />),
  missing: onDemand(async () => {
    attempts += 1;
    if (attempts % 2 === 1)
      throw new Error("Failed to fetch dynamically imported module: /assets/git-history.js");
    return () => <p className="p-6">The second attempt found it.</p>;
  }),
  broken: onDemand(async () => () => {
    throw new Error("Cannot read properties of undefined (reading 'columns')");
  }),
};

export default function Screens() {
  const [active, setActive] = useState<string>("there");
  return (
    <div className="rounded-card border border-hairline bg-surface-1">
      <Tabs tabs={tabs} active={active} onChange={setActive} className="px-3" />
      <div className="flex h-56 flex-col">
        {Object.entries(screens).map(([key, Screen]) => key === active && <Screen key={key} />)}
      </div>
    </div>
  );
}
