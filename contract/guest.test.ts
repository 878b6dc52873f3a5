import { expect, test } from "vitest";
import { idOfRoute, isGuestPage, playRouteId, studioRouteId } from "./guest";

const ids: [id: string, play: string, studio: string][] = [
  ["harbor-1.0", "harbor-1.0", "harbor-1.0"],
  ["雾港/1", "desktop-id-6Zu-5rivLzE", "lt-edit-6Zu-5rivLzE"],
  ["..", "desktop-id-Li4", "lt-edit-Li4"],
  ["lt-edit-x", "lt-edit-x", "lt-edit-bHQtZWRpdC14"],
];
test.each(ids)("the id %s in an address and back", (id, play, studio) => {
  expect([playRouteId(id), studioRouteId(id)]).toEqual([play, studio]);
  expect(idOfRoute(studio)).toBe(id);
  if (play !== id) expect(idOfRoute(play)).toBe(id);
});

test.each(["lt-edit-__8", "lt-edit-", "lt-edit-aGFyYm9y", "desktop-id-!"])("%s is the address of nothing", routeId => {
  expect(() => idOfRoute(routeId)).toThrow("作品标识无效。");
});

test("only the studio and the play page are pages of a guest window", () => {
  const paths = [
    "/studio",
    "/studio/",
    "/studio/a.b-c",
    "/play/x/",
    "/play",
    "/play/",
    "/studio/a/b",
    "/user",
    "/play/雾",
  ];
  expect(paths.map(isGuestPage)).toEqual([true, true, true, true, false, false, false, false, false]);
});
