import type { RpcOutputs } from "../../kit/rpc.js";

export type Cartridge = RpcOutputs["studio"]["manifest"]["cartridges"][number];
export type CartridgeInput = Cartridge["inputs"][number];

/** What the user has entered into a cartridge's form, by input name. */
export type StudioArgs = Record<string, string>;

const MAX_IMAGE_BYTES = 10 * 1024 * 1024;

/** Returns the label of an input, such as "Aspect ratio" for "aspect_ratio". */
export function inputLabel(name: string): string {
  const words = name.replace(/([a-z])([A-Z])/g, "$1 $2").replace(/[_-]+/g, " ");
  return words.charAt(0).toUpperCase() + words.slice(1);
}

export const argOf = (args: StudioArgs, name: string) =>
  Object.hasOwn(args, name) ? (args[name] ?? "") : "";

export const emptyArgs = (cartridge: Cartridge | undefined): StudioArgs =>
  Object.fromEntries(cartridge?.inputs.map(({ name }) => [name, ""]) ?? []);

export function canGenerate(cartridge: Cartridge | undefined, args: StudioArgs): boolean {
  return cartridge?.inputs.every(({ name, required }) => !required || argOf(args, name).trim()) ?? false;
}

/** Returns the image as a data URL. Throws if it is too large or can't be read. */
export async function readPicture(file: File): Promise<string> {
  if (file.size > MAX_IMAGE_BYTES) throw new Error("Image is too large (max 10MB).");
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(new Error("Could not read that file."));
    reader.readAsDataURL(file);
  });
}

/** Returns the text of a blog post. Only loads the code for Word files if it gets one. */
export async function readBlog(file: File): Promise<string> {
  try {
    if (!/\.docx$/i.test(file.name)) return (await file.text()).trim();
    const { readDocxText } = await import("../../shell/read-docx.js");
    return (await readDocxText(file)).trim();
  } catch {
    throw new Error("Could not read that file.");
  }
}
