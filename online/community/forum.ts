import { randomUUID } from "node:crypto";
import { type Fields, textOf } from "../../contract/loose-values";
import type { ForumPost, OpenedPost } from "../../contract/online";
import { unixNow } from "../../contract/unix-time";
import { ServiceRefusal } from "../../service/service-request";
import { posts as content, type Section, sections } from "../content/posts";
import { dayOf, privilegesOf, today } from "../readers/growth";
import { type NoticeRecords, notify } from "../readers/notices";
import { isKeeper, nameOf, type PeopleRecords, type User } from "../readers/people";
import { type Call, existing, type Table, type UserCall } from "../requests/call";
import { pageOf, readWords } from "../requests/fields";
import { refuseForcedWords, type WordRecords } from "../requests/forced-words";

export interface ForumRecords extends PeopleRecords, NoticeRecords, WordRecords {
  posts: Post[];
}

/** What readers write for everybody, and what others say to it. */
export const forum: Table<ForumRecords> = {
  everybody: {
    "GET /forum/sections": ({ site }) => ({
      items: sections.map(name => ({
        id: idOf(name),
        name,
        count: site.posts.filter(post => post.section === name).length,
      })),
    }),
    "GET /forum/posts": listPosts,
    "GET /forum/posts/:id": openPost,
  },
  writers: {
    "POST /forum/posts": addPost,
    "POST /forum/posts/edit": editPost,
    "POST /forum/posts/:id/comments": addComment,
  },
  users: {
    "POST /forum/posts/:id/delete": ({ site, user }, { id }) => {
      const post = findPost(site, id);
      if (post.author_id !== user.id && !isKeeper(user)) throw new ServiceRefusal("只能删除自己的帖子。", 403);
      site.posts = site.posts.filter(one => one !== post);
    },
  },
};

export interface Post {
  id: string;
  section: Section;
  author_id: string;
  title: string;
  content: string;
  /** Counts its changes. */
  revision: number;
  created_at: number;
  views: number;
  /** Ids of those who have opened it here: they come back to it often, and count once. */
  readers: Set<string>;
  likes: number;
  is_highlighted: boolean;
  /** Oldest first. */
  comments: { id: string; user_id: string; content: string }[];
}

/** Nobody posts on the hour. */
const AN_HOUR = 3637;

/** Newest first. */
export const createPosts = (startedAt: number): Post[] =>
  content
    .map(({ by, text, hoursAgo, isHighlighted = false, comments = [], ...post }, place) => ({
      ...post,
      id: `post-${place + 1}`,
      author_id: by,
      content: text,
      revision: 1,
      created_at: startedAt - hoursAgo * AN_HOUR,
      is_highlighted: isHighlighted,
      readers: new Set<string>(),
      comments: comments.map(([by, text], number) => ({
        id: `post-${place + 1}-${number + 1}`,
        user_id: by,
        content: text,
      })),
    }))
    .sort((a, b) => b.created_at - a.created_at);

const idOf = (section: Section): string => `section-${sections.indexOf(section) + 1}`;

const MOST_POSTS = 100;

/** What is highlighted stands above all others. */
function listPosts({ site }: Call<ForumRecords>, fields: Fields): { items: ForumPost[] } {
  const wanted = textOf(fields.section_id);
  const worth = ({ likes, comments, created_at }: Post) =>
    fields.type === "popular" ? likes + comments.length : created_at;
  const found = site.posts
    .filter(post => !wanted || idOf(post.section) === wanted)
    .sort((a, b) => Number(b.is_highlighted) - Number(a.is_highlighted) || worth(b) - worth(a));
  return { items: pageOf(found, fields, MOST_POSTS).map(post => postView(site, post)) };
}

function postView({ people }: ForumRecords, post: Post): ForumPost {
  const author = people.users.get(post.author_id);
  return {
    id: post.id,
    title: post.title,
    section_name: post.section,
    author_name: author?.name ?? "",
    author_effect: author?.name_effect ?? "",
    created_at: post.created_at,
    view_count: post.views,
    like_count: post.likes,
    is_highlighted: post.is_highlighted,
  };
}

export const findPost = ({ posts }: ForumRecords, id: unknown): Post => existing(posts.find(one => one.id === id));

function openPost({ site, user }: Call<ForumRecords>, { id }: Fields): OpenedPost {
  const post = findPost(site, id);
  const { content, author_id, revision, comments, readers } = post;
  // Their last visit gives way to this one, which the page adds by itself.
  if (user && readers.has(user.id)) post.views--;
  if (user) readers.add(user.id);
  const opened = {
    post: { ...postView(site, post), content, author_id, revision },
    comments: comments.map(({ id, user_id, content }) => ({
      id,
      user_name: nameOf(site.people, user_id),
      content,
    })),
  };
  post.views++;
  return opened;
}

const readTitle = (value: unknown): string => readWords(value, 100);

function addPost({ site, user }: UserCall<ForumRecords>, fields: Fields): { id: string } {
  const section = existing(sections.find(one => idOf(one) === fields.section_id));
  const written = { title: readTitle(fields.title), content: readWords(fields.content) };
  refuseForcedWords(site, user, written.title, written.content);
  refuseTooMany(site, user);
  const post: Post = {
    ...written,
    id: randomUUID(),
    section,
    author_id: user.id,
    revision: 1,
    created_at: unixNow(),
    views: 0,
    readers: new Set(),
    likes: 0,
    is_highlighted: false,
    comments: [],
  };
  site.posts.unshift(post);
  return { id: post.id };
}

function refuseTooMany({ posts }: ForumRecords, user: User): void {
  const { dailyPostLimit, postIntervalSec } = privilegesOf(user);
  const own = posts.filter(post => post.author_id === user.id);
  if (own.filter(post => dayOf(post.created_at) === today()).length >= dailyPostLimit)
    throw new ServiceRefusal("今天的发帖次数已用完。", 400);
  if (own.some(post => post.created_at > Date.now() / 1000 - postIntervalSec))
    throw new ServiceRefusal("发帖太快了，请稍后再试。", 400);
}

function editPost({ site, user }: UserCall<ForumRecords>, fields: Fields): void {
  const post = findPost(site, fields.id);
  if (post.author_id !== user.id) throw new ServiceRefusal("只能编辑自己的帖子。", 403);
  if (!privilegesOf(user).canEditOwn) throw new ServiceRefusal("达到 Lv.41 后才能编辑帖子。", 403);
  const written = { title: readTitle(fields.title), content: readWords(fields.content) };
  refuseForcedWords(site, user, written.title, written.content);
  if (fields.revision !== undefined && fields.revision !== post.revision)
    throw new ServiceRefusal("这篇帖子已在别处修改，请对照下方的新内容，再保存一次。", 409);
  Object.assign(post, written, { revision: post.revision + 1 });
}

function addComment({ site, user }: UserCall<ForumRecords>, fields: Fields): void {
  const post = findPost(site, fields.id);
  const content = readWords(fields.content);
  refuseForcedWords(site, user, content);
  post.comments.push({ id: randomUUID(), user_id: user.id, content });
  notify(site.notices, site.people.users.get(post.author_id), "post_comment", {
    title: `${user.name}评论了你的帖子《${post.title}》`,
    content,
    by: user,
  });
}
