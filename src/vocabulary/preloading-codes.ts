/** Numbers in the courseware part of a class's data. Each table leads from names to numbers and back. */

export enum sourceType {
  program = 1,
  lecture = 2,
  playback = 3,
  stream = 4,
  AIModel = 5,
  CocosUrl = 6,
  UiConfig = 9,
  lbpSignal = 10,
  skinInClass = 11,
  skinDownload = 12,
}
export enum upgrade {
  unupdata = 0,
  updata = 1,
}
/** What a program runs on: a web page, or the game engine. */
export enum appType {
  ravik = 0,
  neirong = 2,
}
/** Whether the courseware is opened from the network. */
export enum coursewareDisasterFlag {
  close = 0,
  on = 1,
}
export enum coursewareDisasterUserSwitch {
  dotshow = 0,
  show = 1,
}
export enum DestStatus {
  class = 0,
  group = 1,
  signin = 2,
}
export enum PackageType {
  main = 1,
  follow = 2,
}
/** Whether the courseware comes as a list of packages for the game engine. */
export enum CocosListEffective {
  Close = 0,
  Open = 1,
}
