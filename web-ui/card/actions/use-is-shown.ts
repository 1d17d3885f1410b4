export { useIsShown } from "../../kit/use-is-shown.js";
