import type { Profile, Prop, SiteUser } from "../../contract/online";
import type { Loaded } from "../controls/use-loaded";
import type { ProfileForm } from "./profile-form";

/** What each tab of the user centre gets. */
export interface TabParts {
  user: SiteUser;
  /** What they have besides points. The figures at the top count it. */
  bag: Loaded<Prop[]>;
}

/** What each page of the settings dialog gets. */
export interface SettingsParts {
  user: SiteUser;
  profile: Loaded<Profile>;
  form: ProfileForm;
  /** Closes the dialog and opens a page. */
  leaveFor(path: string, state?: object): void;
}
