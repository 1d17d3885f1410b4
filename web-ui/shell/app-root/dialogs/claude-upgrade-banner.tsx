export function ClaudeUpgradeBanner() {
  return null;
}
