/*
 * Lets users switch features and chips on and off for themselves. The features are read as soon as
 * the page appears, while each chip family below loads its own list when it is opened. The two
 * parts don't depend on each other, so the families stay usable while the features load or if
 * reading them fails.
 */
import { cloudRead, type RpcOutputs, rpc } from "../../kit/rpc.js";
import { TextWithSettingsPaths } from "../../kit/text-with-settings-paths.js";
import { useSwitch } from "../../shell/features/use-switch.js";
import { ReadState } from "../../shell/read-state.js";
import { ChipFamilyToggles } from "./chip-family-toggles.js";
import { OwnSwitch } from "./own-switch.js";

type Feature = RpcOutputs["capabilities"]["features"]["features"][number];

/** Lets users hide parts of the app, and chips, for themselves. */
export default function MyFeaturesSettings() {
  const features = rpc.capabilities.features.useQuery(undefined, cloudRead);
  return (
    <div className="flex flex-col gap-6">
      <ReadState query={features}>{(data) => <Features features={data.features} />}</ReadState>
      <div className="flex flex-col gap-2">
        <ChipFamilyToggles family="marketing" label="Marketing chips" />
        <ChipFamilyToggles family="security" label="Security chips" />
        <ChipFamilyToggles family="proposals" label="Proposal chips" />
      </div>
    </div>
  );
}

function Features({ features }: { features: readonly Feature[] }) {
  const cache = rpc.useUtils();
  // Reading the features again after a change is what updates the rows, since they keep no state
  // of their own.
  const { isBusy, change } = useSwitch(() => cache.capabilities.features.invalidate());
  // An empty list is a successful answer, so ReadState passes it on and it needs its own text
  // here.
  if (features.length === 0) {
    return (
      <p className="note-width rounded-card border border-hairline px-4 py-3 text-muted">
        <TextWithSettingsPaths>
          No features to configure. If that is unexpected, check Settings → Connections → Voxbury. Every
          surface stays visible either way.
        </TextWithSettingsPaths>
      </p>
    );
  }
  // A feature counts as on for the organization only if orgEnabled is exactly true, so a missing
  // value disables the button. For chips, a missing value counts as on.
  return (
    <ul aria-label="Features" className="flex flex-col gap-2">
      {features.map(({ id, orgEnabled, ...feature }) => (
        <OwnSwitch
          key={id}
          {...feature}
          isOnForOrg={orgEnabled === true}
          isBusy={isBusy}
          onChange={(enabled) => change({ id, enabled, level: "user", family: "feature" })}
        />
      ))}
    </ul>
  );
}
