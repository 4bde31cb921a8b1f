// Settings of the build: the addresses of the upstream services that the console knows by name. The cloud calls their APIs. Only
// Vinted's public catalog is read by the console itself.
export const CAIGOU_BASE_URL = 'https://api.caigou.example/api/v1';
export const LINGHUI_BASE_URL = 'https://api.linghui.example';
export const LINGHUI_HOSTS: readonly string[] = [new URL(LINGHUI_BASE_URL).hostname, 'linghui.example'];
export const TOOLBOX_BASE_URL = 'https://models.toolbox.example';
export const VINTED_BASE_URL = 'https://vinted.example';
export const WANXIANG_BASE_URL = 'https://api.wanxiang.example';
export const WANZHOU_BASE_URL = 'https://api.wanzhou.example';
export const KONTONY_BASE_URL = 'https://api.kontony.example';
export const NIMBUS_DOCUMENTATION_URL = 'https://docs.nimbus.example/video-upscale';
export const PUSHPLUS_URL = 'https://www.pushplus.example';
