/** For what tells that something is loading: what is there sooner shows no waiting at all. */
export const appearLate = "animate-appear [animation-delay:200ms] [animation-fill-mode:backwards]";
