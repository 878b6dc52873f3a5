// Made by the build, see `scripts/web-fonts.mjs`.
declare module "typefaces/*.css";
