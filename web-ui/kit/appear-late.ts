/** Classes for a loading message. If the content loads fast, the message never appears. */
export const appearLate = "animate-appear [animation-delay:200ms] [animation-fill-mode:backwards]";
