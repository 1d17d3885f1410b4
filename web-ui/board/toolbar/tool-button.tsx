import { Button, type ButtonProps } from "../../kit/button.js";
import { Icon, type IconName } from "../../kit/icon.js";

interface ToolButtonProps extends ButtonProps {
  icon: IconName;
  label: string;
  /** The icon only stands in for a label that has no room. */
  isPlain?: boolean;
}

/** In a narrow window only the icon is left; the label stays its name. */
export function ToolButton({ icon, label, isPlain, title = label, ...rest }: ToolButtonProps) {
  return (
    <Button
      {...rest}
      type="button"
      variant="ghost"
      size="sm"
      title={title}
      className="px-2! @max-[68rem]/toolbar:size-8 @max-[68rem]/toolbar:px-0!"
    >
      <Icon name={icon} className={isPlain ? "size-3.5! @min-[68rem]/toolbar:hidden" : "size-3.5!"} />
      <span className="@max-[68rem]/toolbar:sr-only">{label}</span>
    </Button>
  );
}
