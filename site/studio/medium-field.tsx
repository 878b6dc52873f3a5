import { type ComponentProps, type ReactNode, useRef } from "react";
import { nameOfStoredMedium } from "../../contract/guest";
import { pictureTypes } from "../../contract/media-path";
import { FileButton } from "../controls/file-button";
import { TextButton } from "../controls/pieces";
import { useAction } from "../controls/use-action";
import { useHost } from "../requests/host";
import { useEditor } from "./editor-context";
import { hasLeft } from "./fields";
import { beginStep } from "./work-editor";
import { type MediumPlace, takeFile } from "./work-media";

interface AddressParts extends Omit<ComponentProps<"input">, "value" | "onChange"> {
  value: string;
  onChange(address: string): void;
}

/** An address that nobody has written: the file itself, or the path by which the library gives it to this window. */
const isUploaded = (address: string): boolean => address.startsWith("data:") || !!nameOfStoredMedium(address);

/** Nobody reads the address of an uploaded file, which can be megabytes long, and it isn't shown. */
export const AddressInput = ({ value, placeholder, onChange, ...attributes }: AddressParts) => {
  const isFile = isUploaded(value);
  /** The file in whose place an address is being typed. It is there again when that is deleted. */
  const covered = useRef("");
  return (
    <input
      dir="ltr"
      translate="no"
      {...attributes}
      placeholder={isFile ? "已使用上传的文件" : placeholder}
      value={isFile ? "" : value}
      onChange={event => {
        if (isFile) covered.current = value;
        onChange(event.target.value || covered.current);
      }}
      onBlur={event => {
        if (hasLeft(event)) covered.current = "";
      }}
    />
  );
};

/** What stands in for an uploaded file is empty already, so that nobody could clear it. */
export const RemoveFile = ({ value, onChange }: Pick<AddressParts, "value" | "onChange">) =>
  isUploaded(value) && <RemoveMedium onChange={onChange} />;

export function RemoveMedium({ onChange }: Pick<AddressParts, "onChange">) {
  const editor = useEditor();
  const remove = () => {
    beginStep(editor);
    onChange("");
  };
  return <TextButton onClick={remove}>移除</TextButton>;
}

/** Windows of authors and readers load nothing from the web. */
export const isWebAddress = (address: string): boolean => /^https?:/i.test(address);

export function WebNote({ address }: { address: string }) {
  const { application } = useHost();
  if (!isWebAddress(address)) return null;
  return (
    <p className="l-muted">{application ? "本机窗口" : "页面"}不会加载网络上的地址，发布后这里是空的。请上传文件。</p>
  );
}

export const pictureFiles = pictureTypes.join();

interface UploadParts {
  place: MediumPlace;
  /** File types, separated by commas. */
  accept: string;
  upload(file: File): Promise<string>;
  /** The file is stored, and nothing else has been chosen there since. */
  onUploaded(address: string): void;
  children: string;
}

export function UploadButton({ place, accept, upload, onUploaded, children }: UploadParts) {
  const editor = useEditor();
  const taking = useAction(async (file: File) => {
    const address = await takeFile(editor, place, file, upload);
    if (address !== undefined) onUploaded(address);
  });
  return (
    <FileButton
      className="wr-btn small"
      accept={accept}
      disabled={taking.isBusy}
      onFile={file => void taking.run(file)}
    >
      {children}
    </FileButton>
  );
}

interface MediumParts extends Omit<AddressParts, "accept">, Omit<UploadParts, "onUploaded" | "children"> {
  /** A file was stored, and its address is written. */
  onUploaded?(): void;
  /** What the button for files says. */
  button: string;
  /** Further ways to an address, or what is there. */
  children?: ReactNode;
}

/** A picture or a sound of the work: its address, or a file that takes its place. */
export function MediumField({ place, accept, upload, onUploaded, button, children, ...address }: MediumParts) {
  return (
    <>
      <div className="st-row st-file">
        <AddressInput {...address} />
        <UploadButton
          {...{ place, accept, upload }}
          onUploaded={stored => {
            address.onChange(stored);
            onUploaded?.();
          }}
        >
          {button}
        </UploadButton>
        {children}
        <RemoveFile {...address} />
      </div>
      <WebNote address={address.value} />
    </>
  );
}
