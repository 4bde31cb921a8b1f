// The ids by which code finds the elements of this page. Scripts of other pages use them too. These elements exist as soon as the
// page is drawn. Add a new id here and where its element is drawn.

export const elementTypes = {
  // While the account is being checked
  startupStatus: HTMLElement,
  startupStatusTitle: HTMLElement,
  startupStatusDetail: HTMLElement,

  // Around every view
  studioPageTitle: HTMLElement,
  creditText: HTMLElement,
  rechargeEntryBtn: HTMLButtonElement,
  adminEntryBtn: HTMLButtonElement,
  configBtn: HTMLButtonElement,
  studioAccountName: HTMLElement,
  customerServiceBtn: HTMLButtonElement,
  announcementBtn: HTMLButtonElement,

  // Views. `studioProjectsView` is missing here, because other code adds it to the page later.
  studioHomeView: HTMLElement,
  studioServicesView: HTMLElement,
  studioGenerateView: HTMLElement,
  studioModelsView: HTMLElement,
  studioApiView: HTMLElement,
  studioAssetsView: HTMLElement,

  // Composer: the prompt and its references
  uploadBtn: HTMLButtonElement,
  fileInput: HTMLInputElement,
  uploadAudioBtn: HTMLButtonElement,
  audioFileInput: HTMLInputElement,
  uploadVideoBtn: HTMLButtonElement,
  videoFileInput: HTMLInputElement,
  batchRunnerBtn: HTMLButtonElement,
  dropZone: HTMLElement,
  imageCount: HTMLElement,
  imageList: HTMLElement,
  studioUploadPrompt: HTMLButtonElement,
  referenceMediaList: HTMLElement,
  studioPromptLabel: HTMLElement,
  clearAllBtn: HTMLButtonElement,
  editor: HTMLElement,
  fixedPromptInput: HTMLTextAreaElement,
  mentionPopup: HTMLElement,

  // Composer: the model, the price and the button that pays
  derodoModel: HTMLSelectElement,
  refreshDerodoModelsBtn: HTMLButtonElement,
  modelResolutionValue: HTMLElement,
  selectedModelPrice: HTMLOutputElement,
  modelResolutionSelect: HTMLSelectElement,
  ratioGroup: HTMLSelectElement,
  duration: HTMLSelectElement,
  count: HTMLSelectElement,
  generationCost: HTMLElement,
  statusLine: HTMLElement,
  generateBtn: HTMLButtonElement,

  // Tasks
  studioTaskCount: HTMLElement,
  selectAllTasksBtn: HTMLButtonElement,
  clearSelectedTasksBtn: HTMLButtonElement,
  refreshTaskHistoryBtn: HTMLButtonElement,
  userVideoHistoryBtn: HTMLButtonElement,
  clearTasksBtn: HTMLButtonElement,
  videoExpiryNotice: HTMLElement,
  taskList: HTMLElement,
  studioTaskFilterEmpty: HTMLElement,

  // Asset library
  studioAssetsTitle: HTMLElement,
  studioAssetsReturn: HTMLAnchorElement,
  assetTypeTabs: HTMLElement,
  assetFileInput: HTMLInputElement,
  assetFolderInput: HTMLInputElement,
  assetSearchInput: HTMLInputElement,
  assetInitialFilters: HTMLElement,
  assetGrid: HTMLElement,
  assetSelectionBox: HTMLElement,
  assetMessage: HTMLElement,
  deleteAssetsBtn: HTMLButtonElement,
  projectTextPanel: HTMLElement,
  projectSkillPanel: HTMLElement,
  assetPreviewModal: HTMLDialogElement,
  assetPreviewImage: HTMLImageElement,

  // Sign-in and account
  configModal: HTMLDialogElement,
  authForm: HTMLFormElement,
  authLoginTab: HTMLButtonElement,
  authRegisterTab: HTMLButtonElement,
  authDescription: HTMLElement,
  authUserInfo: HTMLElement,
  authUserName: HTMLElement,
  authUserEmail: HTMLElement,
  authUserRole: HTMLElement,
  authUserCredits: HTMLElement,
  authUsernameField: HTMLElement,
  authUsernameInput: HTMLInputElement,
  authEmailField: HTMLElement,
  authEmailInput: HTMLInputElement,
  authEmailCodeField: HTMLElement,
  authEmailCodeInput: HTMLInputElement,
  authSendEmailCodeBtn: HTMLButtonElement,
  authCurrentPasswordField: HTMLElement,
  authCurrentPasswordInput: HTMLInputElement,
  authPasswordField: HTMLElement,
  authPasswordInput: HTMLInputElement,
  authPasswordConfirmField: HTMLElement,
  authPasswordConfirmInput: HTMLInputElement,
  authReferralField: HTMLElement,
  authReferralInput: HTMLInputElement,
  authReferralNote: HTMLElement,
  authDisclaimerNote: HTMLElement,
  configMsg: HTMLElement,
  saveConfigBtn: HTMLButtonElement,
  authForgotPasswordBtn: HTMLButtonElement,
  authEditPasswordBtn: HTMLButtonElement,
  authLogoutBtn: HTMLButtonElement,

  // Dialogs
  customerServiceDialog: HTMLDialogElement,
  announcementDialog: HTMLDialogElement,
  downloadModal: HTMLDialogElement,
  userVideoHistoryModal: HTMLDialogElement,
  previewModal: HTMLDialogElement,
  previewImage: HTMLImageElement,
  videoModal: HTMLDialogElement,
  previewVideo: HTMLVideoElement,
  closeVideoModal: HTMLButtonElement,
  downloadPreviewBtn: HTMLButtonElement,

  // A finished task's prompt, to be changed and sent again
  editPromptModal: HTMLDialogElement,
  closeEditPromptBtn: HTMLButtonElement,
  editDropZone: HTMLElement,
  editImageCount: HTMLElement,
  editUploadBtn: HTMLButtonElement,
  editFileInput: HTMLInputElement,
  editImageList: HTMLElement,
  editMediaCount: HTMLElement,
  editReferenceMediaList: HTMLElement,
  editEditor: HTMLElement,
  editRefusal: HTMLElement,
  sendEditedPromptBtn: HTMLButtonElement,
} as const;

type ElementId = keyof typeof elementTypes;
type PageElement<Id extends ElementId> = InstanceType<(typeof elementTypes)[Id]>;

/** An element of this page; null on a page, or in a test, that has only a part of the markup. */
export const element = <Id extends ElementId>(id: Id): PageElement<Id> | null =>
  document.getElementById(id) as PageElement<Id> | null;

export const editor = () => element('editor');
export const imageList = () => element('imageList');
export const mentionPopup = () => element('mentionPopup');
