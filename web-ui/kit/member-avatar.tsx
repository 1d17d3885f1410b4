import { Avatar, type AvatarProps } from "./avatar.js";
import { useCloudMemberByName } from "./cloud-members.js";

/** An avatar that gets a missing picture or colour from the team cloud. */
export function MemberAvatar({ picture, color, ...rest }: AvatarProps) {
  const member = useCloudMemberByName(rest.name);
  return <Avatar {...rest} picture={picture ?? member?.picture} color={color ?? member?.color} />;
}
