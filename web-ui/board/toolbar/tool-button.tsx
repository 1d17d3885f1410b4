import { Button, type ButtonProps } from "../../kit/button.js";
import { Icon, type IconName } from "../../kit/icon.js";

interface ToolButtonProps extends ButtonProps {
  icon: IconName;
  label: string;
}

/** In a narrow window only the icon is left; the label stays its name. */
export function ToolButton({ icon, label, title = label, ...rest }: ToolButtonProps) {
  return (
    <Button
      {...rest}
      type="button"
      variant="ghost"
      size="sm"
      title={title}
      className="px-2! @max-6xl/toolbar:size-8 @max-6xl/toolbar:px-0!"
    >
      <Icon name={icon} className="size-3.5!" />
      <span className="@max-6xl/toolbar:sr-only">{label}</span>
    </Button>
  );
}
