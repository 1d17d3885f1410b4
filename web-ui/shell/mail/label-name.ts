/**
 * Returns a label's name as Gmail shows it. Gmail's own labels have no other name than their id, such as
 * "CATEGORY_UPDATES".
 */
export function labelName({ id, name }: { id: string; name: string }): string {
  if (name !== id || !/^[A-Z_]+$/.test(id)) return name;
  if (id === "CATEGORY_PERSONAL") return "Primary";
  const words = id.replace("CATEGORY_", "").replaceAll("_", " ").toLowerCase();
  return words.charAt(0).toUpperCase() + words.slice(1);
}
