export { counted } from "../../common/counted.js";
