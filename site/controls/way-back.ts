import { useEffect, useEffectEvent } from "react";
import { closeByWayBack } from "../../kit/way-back";

/** Lets Android's way back close what is open over the page and isn't a dialog. */
export function useWayBack(isOpen: boolean, onClose: () => void): void {
  const close = useEffectEvent(onClose);
  useEffect(() => (isOpen ? closeByWayBack(() => close()) : undefined), [isOpen]);
}
