/**
 * The keys of a theme's `config.json`, as dotted paths. The end of a name says what its value is: "...Color" a colour,
 * "...Img" the name of a picture, "...Lot" the name of an animation.
 */
function createKeys<Group extends string, const Member extends string>(group: Group, ...members: Member[]) {
  return Object.fromEntries(members.map(member => [member, `${group}.${member}`])) as {
    readonly [M in Member]: `${Group}.${M}`;
  };
}

/** Themes of the classroom itself; the last ones are whole records. */
export const InClassSkinKey = {
  loadingView: createKeys('loadingView', 'loadingViewRefreshBtnBgColor'),
  groupAudio: createKeys(
    'groupAudio',
    'myFontColor',
    'talkNormalImg',
    'talkHeightImg',
    'talkEnableImg',
    'pcVoiceBarrageBase64',
  ),
  hotWord: createKeys(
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
  focusLearnToastView: createKeys(
    'focusLearnToastView',
    'focusLearnToastViewTeacherTextColor',
    'focusLearnToastViewBgColor',
    'focusLearnToastViewTeacherImg',
  ),
  chatContentTeacher: createKeys(
    'chatContentTeacher',
    'btnOff',
    'chatTeacherOnlineBtnImgOn',
    'chatTeacherOnlineBtnImgOffLock',
    'chatTeacherOnlineBtnImgOnLock',
  ),
  myView: createKeys('myView', 'avatarImg', 'bgImg'),
  courseWareLoadState: createKeys(
    'courseWareLoadState',
    'failImg',
    'finishImg',
    'loadingImg',
    'pauseImg',
    'waitingImg',
  ),
  introduce: createKeys('introduce', 'introduceLot'),
  linkMic: createKeys('linkMic', 'linkLot', 'randomLinkLot', 'linkSucLot', 'cancelRaiseHandLot'),
  redPacket: createKeys('redPacket', 'redLot'),
  common: createKeys('common', 'globalBgColor', 'headerBgColor'),
  middleExercise: createKeys('middleExercise', 'leftBottomEnterViewBgColor'),
  sign: createKeys(
    'sign',
    'commonColor',
    'myNoDataImg',
    'customBtnTextColor',
    'timeIconPlainTextImg',
    'timeIconImg',
  ),
  emotWord: createKeys('emotWord', 'backgroundColor'),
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
  signInCharacter: createKeys(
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
  signInPhoto: createKeys(
    'signInPhoto',
    'bgImg',
    'takePhotoBtnBgColor',
    'takePhotoBtnPressedBgColor',
    'titleBgImg',
    'signInCharacterImg',
    'photoBgImg',
    'hasPhotoBgImg',
  ),
  calenderSignView: createKeys(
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
  groupDivideView: createKeys(
    'groupDivideView',
    'bgImg',
    'titleLot',
    'enterClassBgColor',
    'enterClassPressedBgColor',
    'enterTextColor',
    'groupBgImg',
  ),
  downloadPage: createKeys(
    'downloadPage',
    'failImg',
    'loadingLot',
    'downloadPageBgImg',
    'progressBarBgColor',
  ),
  speakingView: createKeys('speakingView', 'speakingLot'),
  common: createKeys('common', 'globalBgColor', 'headerBgColor'),
  dialog: 'dialog',
} as const;

export const CurrencySkinKey = {
  commonCurrencyView: createKeys(
    'commonCurrencyView',
    'normalCurrencyImg',
    'normalCurrencyImg40',
    'normalCurrencyImg80',
    'interactionDialogCurrencyLot',
    'seatAddCurrencyLot',
  ),
  redBagView: createKeys(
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
