import type { SessionNotificationsOptions } from "../frame.js";

export function useSessionNotifications(_: SessionNotificationsOptions): void {}
