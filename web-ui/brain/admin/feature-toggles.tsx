/*
 * Lists the app's features with a switch that turns each one on or off for the whole organization.
 * FeaturesTab finds out whether the user is an admin and passes that on, FeatureToggles loads the
 * features, and FeatureList draws the cards and sends the changes. No switch state is kept here:
 * after a change the features query is invalidated, and the cards follow the newly read values.
 */
import { Badge } from "../../kit/badge.js";
import { Button } from "../../kit/button.js";
import { cloudRead, type RpcOutputs, rpc } from "../../kit/rpc.js";
import { TextWithSettingsPaths } from "../../kit/text-with-settings-paths.js";
import { useWhoami } from "../../shell/cloud-user.js";
import { SwitchCard } from "../../shell/features/switch-card.js";
import { useSwitch } from "../../shell/features/use-switch.js";
import { ReadState } from "../../shell/read-state.js";
import { TabHead } from "./tab-head.js";

/**
 * Derived from the server call's output type, so a change to that answer shows up here as a type
 * error.
 */
type Feature = RpcOutputs["capabilities"]["features"]["features"][number];

export function FeaturesTab() {
  // Stays false while the user is still being loaded or if that fails, so the buttons start out as
  // admins only.
  const isAdmin = useWhoami().data?.isAdmin === true;
  return (
    <>
      <TabHead
        title="Features"
        hint="What the organization's members find in the app. Each of them can hide more for themselves in Settings → You → Features."
      />
      <FeatureToggles isAdmin={isAdmin} />
    </>
  );
}

/** The parts of the app, each with its switch for the whole organization. */
export function FeatureToggles({ isAdmin }: { isAdmin: boolean }) {
  // An empty list gets an explanation instead of an empty page, since it can mean a connection
  // problem.
  const query = rpc.capabilities.features.useQuery(undefined, cloudRead);
  return (
    <ReadState query={query}>
      {({ features }) =>
        features.length > 0 ? (
          <FeatureList features={features} isAdmin={isAdmin} />
        ) : (
          <p className="max-w-[75ch] text-muted">
            <TextWithSettingsPaths>
              No features registered. If that is unexpected, check Settings → Connections → Voxbury. Surfaces
              stay visible either way.
            </TextWithSettingsPaths>
          </p>
        )
      }
    </ReadState>
  );
}

function FeatureList({ features, isAdmin }: { features: readonly Feature[]; isAdmin: boolean }) {
  const cache = rpc.useUtils();
  // One `isBusy` is shared by the whole list, so while a change is running every button is marked
  // as disabled, not just the one clicked.
  const { isBusy, change } = useSwitch(() => cache.capabilities.features.invalidate());
  return (
    <ul aria-label="Features" className="flex max-w-200 flex-col gap-2">
      {features.map(({ id, label, description, orgEnabled, userEnabled }) => {
        // Anything but true counts as off, including a missing value. With orgEnabled true and
        // userEnabled false, the card isn't dimmed and says "Off for you only". With orgEnabled
        // false, the organization's badge wins whatever the user chose.
        const isOn = orgEnabled === true;
        // Names what a click will do, not the current state. The click sends the opposite of
        // `isOn` at the "org" level, so a member's own setting isn't what it addresses.
        const action = isOn ? "Turn off for everyone" : "Turn on for everyone";
        return (
          <SwitchCard
            key={id}
            label={label}
            isDimmed={!isOn}
            badge={
              isOn ? (
                userEnabled === false && <Badge>Off for you only</Badge>
              ) : (
                <Badge tone="warn">Off for the organization</Badge>
              )
            }
            description={description}
            action={
              <Button
                type="button"
                size="sm"
                title="Changes this for everyone in the organization."
                obstacle={isAdmin ? null : "Admins only."}
                aria-label={`${action}: ${label}`}
                aria-disabled={isBusy}
                onClick={() => change({ id, enabled: !isOn, level: "org", family: "feature" })}
              >
                {action}
              </Button>
            }
          />
        );
      })}
    </ul>
  );
}
