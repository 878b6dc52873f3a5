import { useState } from "react";
import { pictureAddress } from "../../kit/picture-address";
import { isVideoUrl } from "../requests/uploads";

/** A picture or a film of the work; a sign in its place when there is none, or none that this window can load. */
export function WorkPicture({ address, sign = "🎭", label }: { address: string; sign?: string; label: string }) {
  const [failed, setFailed] = useState("");
  // Windows of authors and readers load nothing from the web.
  if (!/^(?:\/|data:)/.test(address) || failed === address)
    return (
      <span className="st-picture st-no-picture" role="img" aria-label={label} title={address || undefined}>
        {sign}
      </span>
    );
  const source = { src: pictureAddress(address), className: "st-picture", onError: () => setFailed(address) };
  return isVideoUrl(address) ? (
    <video {...source} muted loop autoPlay playsInline aria-label={label} />
  ) : (
    <img {...source} alt={label} />
  );
}
