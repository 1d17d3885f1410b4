import { Avatar, type AvatarProps } from "./avatar.js";
import { useCloudMemberByName } from "./cloud-members.js";

/** An avatar that takes from the team cloud what its caller doesn't know. */
export function MemberAvatar({ picture, color, ...rest }: AvatarProps) {
  const member = useCloudMemberByName(rest.name);
  return <Avatar {...rest} picture={picture ?? member?.picture} color={color ?? member?.color} />;
}
