/** A shipped medium is named by the SHA-256 of its bytes. Groups: the hash and the extension. */
export const mediaPath = /^assets\/site-media\/([0-9a-f]{64})\.(webp|png|jpeg|gif|mp3|ogg|wav|m4a|mp4)$/;

/** What a reader or an author can bring in as a picture. Where a field names them, Safari turns an iPhone's photos into one. */
export const pictureTypes: readonly string[] = ["image/png", "image/jpeg", "image/webp", "image/gif"];

export const mediaTypes: Readonly<Record<string, string>> = {
  webp: "image/webp",
  png: "image/png",
  jpeg: "image/jpeg",
  gif: "image/gif",
  mp3: "audio/mpeg",
  ogg: "audio/ogg",
  wav: "audio/wav",
  m4a: "audio/mp4",
  mp4: "video/mp4",
};

/** Each browser has names of its own for some sounds. */
const soundTypes = new Map([
  ["audio/x-m4a", "audio/mp4"],
  ["audio/x-wav", "audio/wav"],
  ["application/ogg", "audio/ogg"],
]);

/** The type of a file that somebody has chosen. */
export const typeOfFile = ({ type }: Pick<File, "type">): string => soundTypes.get(type) ?? type;
