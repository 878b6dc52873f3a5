import { useEffect, useState } from "react";
import { useHost } from "../requests/host";

/** The page fills the screen. */
export function useFullscreen(): boolean {
  const { screen } = useHost();
  const [isFull, setFull] = useState(false);
  useEffect(() => screen?.follow(setFull), [screen]);
  return isFull;
}
