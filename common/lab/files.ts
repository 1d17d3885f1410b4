/** The folder for blueprints inside the folder that they describe. */
export const BLUEPRINTS_SUBDIR = ".voxbury/blueprints";
