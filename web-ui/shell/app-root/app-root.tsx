/*
 * Connects the app's top level: navigation yields the place `at` and the function `go`, and the
 * project data, notifications and screen names are derived from that place. The mode then picks
 * one of two layouts, while the spoken sessions and page hosts are rendered beside either. The
 * hooks run before any branching, so their order stays the same when the mode changes.
 */
import { isInCoworkFolder } from "../../../common/cowork/cowork-project.js";
import { rpc } from "../../kit/rpc.js";
import { useWhoami } from "../cloud-user.js";
import { useFeatures } from "../use-features.js";
import { SpokenSessions } from "./bar/spoken-sessions.js";
import { DevLayout } from "./dev-layout.js";
import { SkipLink } from "./main-area.js";
import { ModeLayout } from "./mode-layout.js";
import { useBrowserBack } from "./navigation/browser-back.js";
import { usePageKeys, useWindowEvents } from "./navigation/page-events.js";
import { useNavigation } from "./navigation/use-navigation.js";
import { useAgentNotifications, useNotificationsAllowed } from "./notifications.js";
import { useOutdatedNotices } from "./outdated-notices.js";
import { PageHosts } from "./page-hosts.js";
import { useProjectData } from "./project-data.js";
import { screenNames } from "./screen-names.js";

/** The whole page: keeps track of where the user is, and shows the matching screen. */
export function AppRoot() {
  const projects = rpc.project.list.useQuery().data;
  const features = useFeatures();
  const me = useWhoami().data;
  // Either right is enough. While the user is still unknown, this is false, so the admin area
  // stays closed until then.
  const canOpenAdmin = me?.isAdmin === true || me?.canPlatformChips === true;

  const [at, go] = useNavigation({ projects, features });
  useWindowEvents(go, features);
  usePageKeys(go, at.mode === "dev");
  useBrowserBack();

  const isAllowed = useNotificationsAllowed();
  const data = useProjectData(at.project, isAllowed);
  useOutdatedNotices(at.project, data);
  // The first project in a Cowork folder. Null while the projects load, or if there is none.
  const coworkProject = projects?.find(isInCoworkFolder)?.id ?? null;
  useAgentNotifications({ project: at.project, coworkProject, data, isAllowed });

  const names = screenNames(at, projects, features);
  // `SpokenSessions` gets no session map if the current project is the Cowork one, or if both ids
  // are null. It gets an open card only in the "dev" mode.
  return (
    <>
      <SkipLink to={names.inSentence} />
      {at.mode === "dev" ? (
        <DevLayout at={at} names={names} go={go} data={data} canOpenAdmin={canOpenAdmin} />
      ) : (
        <ModeLayout at={at} names={names} go={go} canOpenAdmin={canOpenAdmin} />
      )}
      <SpokenSessions
        project={at.project}
        sessions={at.project === coworkProject ? undefined : data.sessionMap}
        cards={data.cards}
        openCard={at.mode === "dev" ? at.card : null}
      />
      <PageHosts />
    </>
  );
}
