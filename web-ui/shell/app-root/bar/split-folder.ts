/** "/home/ann/code/shop/" in its leading part, with the separator, and its last segment. */
export function splitFolder(path: string): { leading: string; name: string } {
  const plain = path.replace(/[/\\]+$/, "");
  const at = Math.max(plain.lastIndexOf("/"), plain.lastIndexOf("\\")) + 1;
  return { leading: plain.slice(0, at), name: plain.slice(at) };
}
