import type { TaskSourceServices } from "../../agents/context.js";

/** An issue of a repository with its comments and images; null when it can't be had. */
export const getTask: TaskSourceServices["getTask"] = async () => null;
