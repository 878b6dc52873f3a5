import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import { pictureTypes } from "../../contract/media-path";
import { MOST_PICTURES } from "../../contract/online";
import { writeInto } from "../../kit/field-steps";
import { FileButton } from "../controls/file-button";
import { Button, Form } from "../controls/pieces";
import { useAction } from "../controls/use-action";
import { useComposedWord, type Writing } from "../controls/use-writing";
import { ViolationDialog } from "../conversation/message-dialogs";
import { warningOf } from "../conversation/offences";
import { hasSpeechRecognition } from "../conversation/speech";
import { uploadMedia } from "../requests/uploads";
import { Notice } from "./notice";
import { createSpeechRecognizer, type SpeechRecognizer } from "./speech-recognizer";

export type RoomWords = { content: string; images: string[] };

/** The sheet for the next message. Without a room there is nothing to write. */
export function RoomDraft({ writing }: { writing?: Writing<RoomWords> }) {
  const { content, images } = writing?.fields ?? { content: "", images: [] };
  const field = useRef<HTMLTextAreaElement>(null);
  const attachRoomImage = useAction(async (file: File) => {
    if (images.length >= MOST_PICTURES) throw new Error(`最多 ${MOST_PICTURES} 张图片`);
    const address = await uploadMedia(file);
    writing?.write(({ images }) => ({ images: [...images, address] }));
  });
  const word = useComposedWord();
  const dictation = useDictation(async text => {
    await word.current;
    const box = field.current;
    // In another room by now, the speaker doesn't see it.
    if (!box) return writing?.write(({ content }) => ({ content: content + text }));
    const { value, selectionEnd: caret } = box;
    writeInto(box, value + text, caret < value.length ? caret : undefined);
  });
  const warning = warningOf(writing?.sending.failure ?? "");
  const isReady = !!writing && !attachRoomImage.isBusy && content.trim() !== "";

  useEffect(() => {
    const box = field.current;
    // Whoever comes back goes on behind what they had begun.
    box?.setSelectionRange(box.value.length, box.value.length);
    // On a screen that is touched, it would bring up the keyboard over what was said.
    if (matchMedia("(pointer: fine)").matches) box?.focus();
  }, []);

  function send(): void {
    if (!isReady) return;
    attachRoomImage.clear();
    void writing.sending.run();
    field.current?.focus();
  }

  function sendByKey(event: KeyboardEvent): void {
    if (event.key !== "Enter" || event.shiftKey) return;
    event.preventDefault();
    send();
  }

  return (
    <footer>
      {writing && !warning && <Notice of={writing.sending} />}
      {warning && <ViolationDialog text={warning} onClose={() => writing?.sending.clear()} />}
      <Notice of={attachRoomImage} />
      <Notice of={dictation} />
      <Form className="l-room-draft" onSend={() => send()}>
        {attachRoomImage.isBusy && <div className="ui-tide" />}
        {images.length > 0 && (
          <div className="l-attached">
            {images.map((address, place) => (
              <button
                // biome-ignore lint/suspicious/noArrayIndexKey: the same picture may stand there twice
                key={place}
                type="button"
                aria-label={`移除第 ${place + 1} 张图片`}
                onClick={() => writing?.write(({ images }) => ({ images: images.filter((_, at) => at !== place) }))}
              >
                <img src={address} alt="" />✕
              </button>
            ))}
          </div>
        )}
        <textarea
          ref={field}
          rows={1}
          placeholder="输入消息…"
          aria-label="输入消息"
          disabled={!writing}
          value={content}
          onChange={({ target }) => writing?.write({ content: target.value })}
          onKeyDown={sendByKey}
        />
        <div className="l-draft-tools">
          <FileButton
            accept={pictureTypes.join()}
            className="l-room-sign"
            disabled={!writing || attachRoomImage.isBusy}
            onFile={file => void attachRoomImage.run(file)}
          >
            <span aria-hidden="true">📷</span>
            <span className="ui-hidden">图片</span>
          </FileButton>
          {hasSpeechRecognition() && (
            <button
              type="button"
              className="l-room-sign"
              aria-label="语音输入"
              aria-pressed={dictation.isOn}
              disabled={!writing}
              onClick={dictation.toggle}
            >
              {dictation.isOn ? "🎙️" : "🎤"}
            </button>
          )}
          <Button type="submit" className="primary" disabled={!isReady}>
            发送
          </Button>
        </div>
      </Form>
    </footer>
  );
}

/** Nobody has spoken, or the button was pressed again. */
const quietEnds = ["no-speech", "aborted"];

/** One utterance for each press. An error ends it too. */
function useDictation(onText: (text: string) => unknown) {
  const [running, setRunning] = useState<SpeechRecognizer | null>(null);
  const [failure, setFailure] = useState("");
  useEffect(() => () => running?.stop(), [running]);

  function toggle(): void {
    setFailure("");
    if (running) {
      setRunning(null);
      return;
    }
    const end = () => setRunning(current => (current === recognizer ? null : current));
    const fail = (code?: string) => {
      end();
      // Safari has the button also where the system's dictation is off.
      if (!code || !quietEnds.includes(code)) setFailure("语音输入不可用，请打开系统的听写功能，并允许使用麦克风。");
    };
    const recognizer = createSpeechRecognizer({ onFinal: onText, onError: fail, onEnd: end });
    if (!recognizer) return;
    setRunning(recognizer);
    try {
      recognizer.start();
    } catch {
      fail();
    }
  }

  return { isOn: running !== null, toggle, failure, clear: () => setFailure("") };
}
