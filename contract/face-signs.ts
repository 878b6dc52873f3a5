/** Between two such signs a mark of emphasis belongs to a face, as in "^_^" and "(*￣▽￣*)". Emphasised words can begin with a quote. */
export const beforeFaceMark = String.raw`[^\p{L}\d\s*_]`;
export const behindFaceMark = String.raw`[^\p{L}\d\s*_「『“‘"'（(【《…—]`;
/** Behind the first star of a whole face, as in "*_*" and "*^_^*". */
export const faceBetweenStars = String.raw`[^*\n\p{L}\d]{0,9}[_^][^*\n\p{L}\d]{0,9}\*`;
/** Stars that hide something, as in "138****8000" and "f**k", or multiply, as in "16GB*2". "HP**80**" stresses a number. */
export const hidingStars = [
  String.raw`\*{4,}`,
  String.raw`(?<=[A-Za-z\d])\*(?=[A-Za-z\d])`,
  String.raw`(?<=[A-Za-z])\*+(?=[a-z])`,
  String.raw`(?<=\d)\*+(?=\d)`,
].join("|");
