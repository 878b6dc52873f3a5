import { type SpeakerContent, speakers } from "../content/rooms";
import { isBanned, type PeopleRecords, takesLetters } from "../readers/people";
import type { Room, Spoken } from "./room-records";

/** So long two readers who have written to each other are still talking. */
const TALK_SECONDS = 120;
/** Nobody says the same again before so much else was said. */
const FORGOTTEN_AFTER = 30;

/**
 * What somebody of the site's own people says to a message, as soon as they have typed it. They speak for nobody who
 * signs in, and only when they hear a keyword while two readers talk with each other.
 */
export function answerTo(
  { people }: PeopleRecords,
  room: Room,
  { user_id, content, created_at }: Spoken,
): Spoken | undefined {
  const latest = room.messages.slice(-FORGOTTEN_AFTER);
  const lastSaid = ({ by }: SpeakerContent) => latest.findLastIndex(one => one.user_id === by);
  const reader = room.two && people.users.get(user_id);
  const maySpeak = (id: string) => {
    const speaker = people.users.get(id);
    return !!speaker && !isBanned(speaker) && (!reader || takesLetters(reader, speaker));
  };
  const here = speakers
    .filter(({ by, rooms }) => (room.two ?? rooms).includes(room.two ? by : room.id) && maySpeak(by))
    // Whoever has been silent longest.
    .sort((a, b) => lastSaid(a) - lastSaid(b));
  const areTalking = latest.some(
    one =>
      one.user_id !== user_id && created_at - one.created_at < TALK_SECONDS && people.users.get(one.user_id)?.password,
  );
  const heard = here.flatMap(({ by, hears }) =>
    hears
      .filter(([keywords]) => keywords.split("|").some(word => content.includes(word)))
      .map(([, text]) => ({ by, text })),
  );
  const anything = areTalking ? [] : here.flatMap(({ by, otherwise }) => otherwise.map(text => ({ by, text })));
  const answer = [...heard, ...anything].find(({ text }) => latest.every(one => one.content !== text));
  return (
    answer && {
      user_id: answer.by,
      content: answer.text,
      images: [],
      created_at: created_at + typingSeconds(answer.text),
    }
  );
}

const typingSeconds = (text: string): number => 2 + Math.round(text.length / 8);
