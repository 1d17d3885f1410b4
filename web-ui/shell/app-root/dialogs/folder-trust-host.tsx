export function FolderTrustHost() {
  return null;
}
