// The icons in use (Lucide, ISC licence): each import puts its file into the pages' code. To add one, import it and name it below.
import activity from 'lucide-static/icons/activity.svg';
import archive from 'lucide-static/icons/archive.svg';
import arrowDown from 'lucide-static/icons/arrow-down.svg';
import arrowLeft from 'lucide-static/icons/arrow-left.svg';
import arrowRight from 'lucide-static/icons/arrow-right.svg';
import arrowUp from 'lucide-static/icons/arrow-up.svg';
import arrowUpLeft from 'lucide-static/icons/arrow-up-left.svg';
import audioLines from 'lucide-static/icons/audio-lines.svg';
import bookOpen from 'lucide-static/icons/book-open.svg';
import check from 'lucide-static/icons/check.svg';
import chevronDown from 'lucide-static/icons/chevron-down.svg';
import chevronLeft from 'lucide-static/icons/chevron-left.svg';
import chevronRight from 'lucide-static/icons/chevron-right.svg';
import chevronsUpDown from 'lucide-static/icons/chevrons-up-down.svg';
import circleCheck from 'lucide-static/icons/circle-check.svg';
import circleQuestionMark from 'lucide-static/icons/circle-question-mark.svg';
import circleUserRound from 'lucide-static/icons/circle-user-round.svg';
import circleX from 'lucide-static/icons/circle-x.svg';
import clapperboard from 'lucide-static/icons/clapperboard.svg';
import clock from 'lucide-static/icons/clock.svg';
import copy from 'lucide-static/icons/copy.svg';
import download from 'lucide-static/icons/download.svg';
import ellipsis from 'lucide-static/icons/ellipsis.svg';
import externalLink from 'lucide-static/icons/external-link.svg';
import eye from 'lucide-static/icons/eye.svg';
import eyeOff from 'lucide-static/icons/eye-off.svg';
import fileText from 'lucide-static/icons/file-text.svg';
import film from 'lucide-static/icons/film.svg';
import folder from 'lucide-static/icons/folder.svg';
import folderOpen from 'lucide-static/icons/folder-open.svg';
import gauge from 'lucide-static/icons/gauge.svg';
import gift from 'lucide-static/icons/gift.svg';
import grid2x2 from 'lucide-static/icons/grid-2x2.svg';
import group from 'lucide-static/icons/group.svg';
import hand from 'lucide-static/icons/hand.svg';
import history from 'lucide-static/icons/history.svg';
import house from 'lucide-static/icons/house.svg';
import image from 'lucide-static/icons/image.svg';
import info from 'lucide-static/icons/info.svg';
import key from 'lucide-static/icons/key.svg';
import layers from 'lucide-static/icons/layers.svg';
import layoutDashboard from 'lucide-static/icons/layout-dashboard.svg';
import lightbulb from 'lucide-static/icons/lightbulb.svg';
import link from 'lucide-static/icons/link.svg';
import listChecks from 'lucide-static/icons/list-checks.svg';
import lock from 'lucide-static/icons/lock.svg';
import logOut from 'lucide-static/icons/log-out.svg';
import maximize from 'lucide-static/icons/maximize.svg';
import megaphone from 'lucide-static/icons/megaphone.svg';
import menu from 'lucide-static/icons/menu.svg';
import messageCircle from 'lucide-static/icons/message-circle.svg';
import messagesSquare from 'lucide-static/icons/messages-square.svg';
import mic from 'lucide-static/icons/mic.svg';
import minus from 'lucide-static/icons/minus.svg';
import monitorPlay from 'lucide-static/icons/monitor-play.svg';
import mousePointer2 from 'lucide-static/icons/mouse-pointer-2.svg';
import music from 'lucide-static/icons/music.svg';
import network from 'lucide-static/icons/network.svg';
import notebookText from 'lucide-static/icons/notebook-text.svg';
import palette from 'lucide-static/icons/palette.svg';
import panelLeft from 'lucide-static/icons/panel-left.svg';
import pause from 'lucide-static/icons/pause.svg';
import pencil from 'lucide-static/icons/pencil.svg';
import play from 'lucide-static/icons/play.svg';
import plus from 'lucide-static/icons/plus.svg';
import redo2 from 'lucide-static/icons/redo-2.svg';
import refreshCw from 'lucide-static/icons/refresh-cw.svg';
import rotateCw from 'lucide-static/icons/rotate-cw.svg';
import save from 'lucide-static/icons/save.svg';
import scissors from 'lucide-static/icons/scissors.svg';
import scrollText from 'lucide-static/icons/scroll-text.svg';
import search from 'lucide-static/icons/search.svg';
import send from 'lucide-static/icons/send.svg';
import settings2 from 'lucide-static/icons/settings-2.svg';
import shield from 'lucide-static/icons/shield.svg';
import sparkles from 'lucide-static/icons/sparkles.svg';
import square from 'lucide-static/icons/square.svg';
import star from 'lucide-static/icons/star.svg';
import sun from 'lucide-static/icons/sun.svg';
import sunMoon from 'lucide-static/icons/sun-moon.svg';
import tags from 'lucide-static/icons/tags.svg';
import toolbox from 'lucide-static/icons/toolbox.svg';
import trash2 from 'lucide-static/icons/trash-2.svg';
import triangleAlert from 'lucide-static/icons/triangle-alert.svg';
import type from 'lucide-static/icons/type.svg';
import undo2 from 'lucide-static/icons/undo-2.svg';
import upload from 'lucide-static/icons/upload.svg';
import users from 'lucide-static/icons/users.svg';
import video from 'lucide-static/icons/video.svg';
import volume2 from 'lucide-static/icons/volume-2.svg';
import walletCards from 'lucide-static/icons/wallet-cards.svg';
import workflow from 'lucide-static/icons/workflow.svg';
import x from 'lucide-static/icons/x.svg';

/**
 * The keys are the names that `Icon`, `iconElement` and the `icon` property of a button accept.
 * They follow the file names, such as `arrow-down` for `arrow-down.svg`, while the imports need
 * camel case because an identifier can't contain a hyphen. So a name with a hyphen or a separate
 * digit needs a quoted key and its import as the value, and a one-word name can use the shorthand.
 * `shapes` in icon.tsx reads an entry when its name is first used and keeps the resulting shapes,
 * so replacing an entry while the page runs wouldn't change an icon that has already been drawn.
 */
export const icons = {
  activity,
  archive,
  'arrow-down': arrowDown,
  'arrow-left': arrowLeft,
  'arrow-right': arrowRight,
  'arrow-up': arrowUp,
  'arrow-up-left': arrowUpLeft,
  'audio-lines': audioLines,
  'book-open': bookOpen,
  check,
  'chevron-down': chevronDown,
  'chevron-left': chevronLeft,
  'chevron-right': chevronRight,
  'chevrons-up-down': chevronsUpDown,
  'circle-check': circleCheck,
  'circle-question-mark': circleQuestionMark,
  'circle-user-round': circleUserRound,
  'circle-x': circleX,
  clapperboard,
  clock,
  copy,
  download,
  ellipsis,
  'external-link': externalLink,
  eye,
  'eye-off': eyeOff,
  'file-text': fileText,
  film,
  folder,
  'folder-open': folderOpen,
  gauge,
  gift,
  'grid-2x2': grid2x2,
  group,
  hand,
  history,
  house,
  image,
  info,
  key,
  layers,
  'layout-dashboard': layoutDashboard,
  lightbulb,
  link,
  'list-checks': listChecks,
  lock,
  'log-out': logOut,
  maximize,
  megaphone,
  menu,
  'message-circle': messageCircle,
  'messages-square': messagesSquare,
  mic,
  minus,
  'monitor-play': monitorPlay,
  'mouse-pointer-2': mousePointer2,
  music,
  network,
  'notebook-text': notebookText,
  palette,
  'panel-left': panelLeft,
  pause,
  pencil,
  play,
  plus,
  'redo-2': redo2,
  'refresh-cw': refreshCw,
  'rotate-cw': rotateCw,
  save,
  scissors,
  'scroll-text': scrollText,
  search,
  send,
  'settings-2': settings2,
  shield,
  sparkles,
  square,
  star,
  sun,
  'sun-moon': sunMoon,
  tags,
  toolbox,
  'trash-2': trash2,
  'triangle-alert': triangleAlert,
  type,
  'undo-2': undo2,
  upload,
  users,
  video,
  'volume-2': volume2,
  'wallet-cards': walletCards,
  workflow,
  x,
};

/**
 * Derived from the keys, so a new entry in `icons` can be used at once, and removing or renaming
 * one makes the type check fail wherever the old name is still written. This works because `icons`
 * has no type annotation: declared as a record with string keys, it would turn this type into
 * plain `string`, and a misspelt name such as `arow-down` would pass the check and find no entry
 * at run time.
 */
export type IconName = keyof typeof icons;
