// Run by the build, which fails with it.
import { checkLanguages } from "../languages/check-languages";

await checkLanguages();
