import type { Profile, SiteUser } from "../../contract/online";
import type { Loaded } from "../controls/use-loaded";
import type { ProfileForm } from "./profile-form";

/** What each tab of the user centre gets. */
export interface TabParts {
  user: SiteUser;
  /** How many things lie in the reader's bag, for the figures at the top. */
  onPropCount(count: number): void;
}

/** What each page of the settings dialog gets. */
export interface SettingsParts {
  user: SiteUser;
  profile: Loaded<Profile>;
  form: ProfileForm;
  /** Closes the dialog and opens a page. */
  leaveFor(path: string, state?: object): void;
}
