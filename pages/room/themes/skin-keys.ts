/**
 * The keys of a theme's `config.json`, as dotted paths. The end of a name says what its value is: "...Color" a colour,
 * "...Img" the name of a picture, "...Lot" the name of an animation.
 */
function keys<Group extends string, const Member extends string>(group: Group, ...members: Member[]) {
  return Object.fromEntries(members.map(member => [member, `${group}.${member}`])) as {
    readonly [M in Member]: `${Group}.${M}`;
  };
}

/** Themes of the classroom itself; the last ones are whole records. */
export const InClassSkinKey = {
  loadingView: keys('loadingView', 'loadingViewRefreshBtnBgColor'),
  groupAudio: keys(
    'groupAudio',
    'myFontColor',
    'talkNormalImg',
    'talkHeightImg',
    'talkEnableImg',
    'pcVoiceBarrageBase64',
  ),
  hotWord: keys(
    'hotWord',
    'hotWordSuperBgColor',
    'hotWordInputBgColor',
    'hotWordInputDisabledBgColor',
    'hotWordButtonBgColor',
    'hotWordButtonTextColor',
    'hotWordBgColor',
    'hotWordClickImg',
    'hotWordNoClickImg',
  ),
  focusLearnToastView: keys(
    'focusLearnToastView',
    'focusLearnToastViewTeacherTextColor',
    'focusLearnToastViewBgColor',
    'focusLearnToastViewTeacherImg',
  ),
  chatContentTeacher: keys(
    'chatContentTeacher',
    'btnOff',
    'chatTeacherOnlineBtnImgOn',
    'chatTeacherOnlineBtnImgOffLock',
    'chatTeacherOnlineBtnImgOnLock',
  ),
  myView: keys('myView', 'avatarImg', 'bgImg'),
  courseWareLoadState: keys(
    'courseWareLoadState',
    'failImg',
    'finishImg',
    'loadingImg',
    'pauseImg',
    'waitingImg',
  ),
  introduce: keys('introduce', 'introduceLot'),
  linkMic: keys('linkMic', 'linkLot', 'randomLinkLot', 'linkSucLot', 'cancelRaiseHandLot'),
  redPacket: keys('redPacket', 'redLot'),
  common: keys('common', 'globalBgColor', 'headerBgColor'),
  middleExercise: keys('middleExercise', 'leftBottomEnterViewBgColor'),
  sign: keys(
    'sign',
    'commonColor',
    'myNoDataImg',
    'customBtnTextColor',
    'timeIconPlainTextImg',
    'timeIconImg',
  ),
  emotWord: keys('emotWord', 'backgroundColor'),
  yesNoCard: 'yesNoCard',
  fillBlank: 'fillBlank',
  selectCard: 'selectCard',
  voteResult: 'voteResult',
  audioLinkMic: 'audioLinkMic',
  resultView: 'resultView',
  feedback: 'feedback',
  praise: 'praise',
  basePhoto: 'basePhoto',
  subjectiveCard: 'photoCard',
} as const;

/** Themes of what is shown before and while a class is entered. */
export const DownloadSkinKey = {
  signInCharacter: keys(
    'signInCharacter',
    'bgImg',
    'titleBgImg',
    'signBtnBgColor',
    'signBtnPressedBgColor',
    'characterNameBgColor',
    'signInCharacterBtnTitleColor',
    'signInPhotoImg',
    'characterBgImg',
    'pcSignOperatorBtnBase64',
  ),
  signInPhoto: keys(
    'signInPhoto',
    'bgImg',
    'takePhotoBtnBgColor',
    'takePhotoBtnPressedBgColor',
    'titleBgImg',
    'signInCharacterImg',
    'photoBgImg',
    'hasPhotoBgImg',
  ),
  calenderSignView: keys(
    'calenderSignView',
    'bgImg',
    'titleBgImg',
    'enterClassBgColor',
    'enterClassPressedBgColor',
    'enterTextColor',
    'calenderBgImg',
    'coverImg',
    'signViewImg',
  ),
  groupDivideView: keys(
    'groupDivideView',
    'bgImg',
    'titleLot',
    'enterClassBgColor',
    'enterClassPressedBgColor',
    'enterTextColor',
    'groupBgImg',
  ),
  downloadPage: keys('downloadPage', 'failImg', 'loadingLot', 'downloadPageBgImg', 'progressBarBgColor'),
  speakingView: keys('speakingView', 'speakingLot'),
  common: keys('common', 'globalBgColor', 'headerBgColor'),
  dialog: 'dialog',
} as const;

export const CurrencySkinKey = {
  commonCurrencyView: keys(
    'commonCurrencyView',
    'normalCurrencyImg',
    'normalCurrencyImg40',
    'normalCurrencyImg80',
    'interactionDialogCurrencyLot',
    'seatAddCurrencyLot',
  ),
  redBagView: keys(
    'redBagView',
    'rBCountDownLot',
    'rBNoClickLot',
    'rBClickLot',
    'rBClickCurrencyImg',
    'rBShowCurrencyBgImg',
  ),
} as const;

/** Animations of the learning companion, for room pages of the service: nothing here reads them. */
export const AiBanXueSkinKey = {
  aiCheckIpLot: 'aiCheckIpLot',
  aiErrorNoteIpLot: 'aiErrorNoteIpLot',
  aiMultiInactiveIpLot: 'aiMultiInactiveIpLot',
  aiInCLassIpLot: 'aiInCLassIpLot',
  aiRewardIpLot: 'aiRewardIpLot',
  aiHighFiveIpLot: 'aiHighFiveIpLot',
} as const;
