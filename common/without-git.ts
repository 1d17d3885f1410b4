/** For a folder that no repository holds: whoever looks for its changes there would take them for none. */
export const WITHOUT_GIT = "This folder isn't kept with git, so its changes can't be shown.";
