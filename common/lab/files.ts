/** Where blueprints lie in a folder that they describe. */
export const BLUEPRINTS_SUBDIR = ".voxbury/blueprints";
