import { firstAllowedDroppedFile } from "../uploads.js";
